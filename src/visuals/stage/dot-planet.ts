import type { Vector } from '../sphere';
import type { ScenePalette } from './palette';

const COS_TILT = Math.cos(0.55);
const SIN_TILT = Math.sin(0.55);

interface PlanetFrame {
  width: number;
  height: number;
  /** How far it has turned, in radians. */
  angle: number;
  /** The radius as a share of the smaller side. */
  radiusFactor: number;
  /** Covers what shines through from behind. */
  hasBackdrop: boolean;
  palette: ScenePalette;
}

/** One frame of a planet that is made of dots. */
export function drawDotPlanet(
  context: CanvasRenderingContext2D,
  points: readonly Vector[],
  { width, height, angle, radiusFactor, hasBackdrop, palette }: PlanetFrame,
): void {
  const centerX = width / 2;
  const centerY = height / 2;
  const radius = Math.min(width, height) * radiusFactor;
  context.clearRect(0, 0, width, height);
  if (hasBackdrop) {
    const shade = context.createRadialGradient(
      ...([centerX, centerY, 0.7 * radius] as const),
      ...([centerX, centerY, 1.12 * radius] as const),
    );
    shade.addColorStop(0, `rgb(${palette.background})`);
    shade.addColorStop(0.75, `rgb(${palette.background})`);
    shade.addColorStop(1, `rgba(${palette.background}, 0)`);
    context.fillStyle = shade;
    fillDisc(context, centerX, centerY, 1.12 * radius);
  }

  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  for (const [x, y, z] of points) {
    const turnedX = x * cos - z * sin;
    const turnedZ = x * sin + z * cos;
    const tiltedY = y * COS_TILT - turnedZ * SIN_TILT;
    const depth = y * SIN_TILT + turnedZ * COS_TILT;
    const scale = (radius * 1.7) / (2.4 + depth);
    context.fillStyle = `rgb(${depth > 0.35 ? palette.paper : palette.silver})`;
    context.globalAlpha = 0.2 + (depth + 1) * 0.32;
    const dotRadius = 0.7 + (depth + 1) * 0.75;
    fillDisc(context, centerX + turnedX * scale, centerY + tiltedY * scale, dotRadius);
  }
  context.globalAlpha = 1;
}

function fillDisc(context: CanvasRenderingContext2D, x: number, y: number, radius: number): void {
  context.beginPath();
  context.arc(x, y, radius, 0, 2 * Math.PI);
  context.fill();
}
