import type { Vector } from '../sphere';
import { BRIGHT_WHITE, fillDisc, MIST, type Sky } from './sky';

const COS_TILT = Math.cos(0.55);
const SIN_TILT = Math.sin(0.55);

export interface Placement {
  x: number;
  y: number;
  radius: number;
}

/** How the dots look: their size and opacity grow with their depth. */
interface Dots {
  bright: string;
  dim: string;
  growth: number;
  opacity: readonly [least: number, growth: number];
}

const SKY_DOTS: Dots = {
  bright: BRIGHT_WHITE,
  dim: MIST,
  growth: 0.7,
  opacity: [0.18, 0.28],
};

export function drawDotSphere(
  { context }: Pick<Sky, 'context'>,
  points: readonly Vector[],
  rotation: number,
  place: Placement,
  { bright, dim, growth, opacity }: Dots = SKY_DOTS,
): void {
  const cos = Math.cos(rotation);
  const sin = Math.sin(rotation);
  for (const [x, y, z] of points) {
    const turnedX = x * cos - z * sin;
    const turnedZ = x * sin + z * cos;
    const tiltedY = y * COS_TILT - turnedZ * SIN_TILT;
    const depth = y * SIN_TILT + turnedZ * COS_TILT;
    const scale = (place.radius * 1.7) / (2.4 + depth);
    context.fillStyle = `rgb(${depth > 0.35 ? bright : dim})`;
    fillDisc(
      context,
      place.x + turnedX * scale,
      place.y + tiltedY * scale,
      0.7 + growth * (depth + 1),
      opacity[0] + opacity[1] * (depth + 1),
    );
  }
  context.globalAlpha = 1;
}
