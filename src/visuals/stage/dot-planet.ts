import { drawDotSphere } from '../backdrop/dot-sphere';
import { fillDisc } from '../backdrop/sky';
import type { Vector } from '../sphere';
import type { ScenePalette } from './palette';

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
    fillDisc(context, centerX, centerY, 1.12 * radius, 1);
  }

  const dots = {
    bright: palette.paper.join(),
    dim: palette.silver.join(),
    growth: 0.75,
    opacity: [0.2, 0.32],
  } as const;
  drawDotSphere({ context }, points, angle, { x: centerX, y: centerY, radius }, dots);
}
