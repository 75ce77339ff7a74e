/** What the figures of all scenes are drawn with. */

import type { Vector } from '../sphere';

/** One frame of a scene, in layout pixels. Colours are three numbers separated by commas. */
export interface SceneFrame {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** How long the scene has been moving, in seconds. */
  time: number;
  accent: string;
  paper: string;
  silver: string;
}

/** A dot about the unit sphere: z grows towards the viewer, y downwards. */
export interface ScenePoint {
  at: Vector;
  color: string;
  alpha: number;
  size: number;
}

/** Where a figure stands, how large its unit is, and from how far it is seen. */
interface Placement {
  scale: number;
  cx?: number;
  cy?: number;
  camera?: number;
}

export const TAU = 2 * Math.PI;

export function sceneDot(
  { context }: SceneFrame,
  x: number,
  y: number,
  radius: number,
  color: string,
  alpha: number,
): void {
  if (alpha < 0.01) return;
  context.fillStyle = `rgb(${color})`;
  context.globalAlpha = clamp01(alpha);
  context.beginPath();
  context.arc(x, y, radius, 0, TAU);
  context.fill();
}

export function sceneGlow(
  { context, paper, accent }: SceneFrame,
  x: number,
  y: number,
  radius: number,
  alpha: number,
): void {
  const glow = context.createRadialGradient(x, y, 0, x, y, radius);
  glow.addColorStop(0, `rgba(${paper}, ${alpha})`);
  glow.addColorStop(0.2, `rgba(${accent}, ${0.65 * alpha})`);
  glow.addColorStop(1, `rgba(${accent}, 0)`);
  context.globalAlpha = 1;
  context.fillStyle = glow;
  context.fillRect(x - radius, y - radius, 2 * radius, 2 * radius);
}

/** Draws the farthest first, and the near ones larger and brighter. */
export function drawDepthSorted(
  frame: SceneFrame,
  points: ScenePoint[],
  { scale, cx = 0.69 * frame.width, cy = 0.52 * frame.height, camera = 3.5 }: Placement,
): void {
  points.sort((one, other) => one.at[2] - other.at[2]);
  for (const { at, color, alpha, size } of points) {
    const [x, y, z] = at;
    const perspective = camera / (camera - z);
    const depth = clamp01((z + 1.1) / 2.2);
    const radius = (0.45 + 0.95 * depth) * perspective * size;
    sceneDot(
      frame,
      cx + x * scale * perspective,
      cy + y * scale * perspective,
      Math.min(2.6, Math.max(0.45, radius)),
      color,
      (0.09 + 0.8 * depth ** 1.55) * alpha,
    );
  }
}

/** Turns the point about the vertical axis, then tilts it as if it were seen from above. */
export function turnAndTilt([x, y, z]: Vector, turn: number, tilt: number): Vector {
  const turnedZ = x * Math.sin(turn) + z * Math.cos(turn);
  return [
    x * Math.cos(turn) - z * Math.sin(turn),
    y * Math.cos(tilt) + turnedZ * Math.sin(tilt),
    turnedZ * Math.cos(tilt) - y * Math.sin(tilt),
  ];
}

export function clamp01(value: number): number {
  return Math.min(1, Math.max(0, value));
}

export function fract(value: number): number {
  return value - Math.floor(value);
}

/** Swings from 0 to 1 and back while the phase grows by one. */
export function cosineEase(phase: number): number {
  return 0.5 - 0.5 * Math.cos(TAU * phase);
}

export function cubicInOut(share: number): number {
  return share < 0.5 ? 4 * share ** 3 : 1 - (2 - 2 * share) ** 3 / 2;
}
