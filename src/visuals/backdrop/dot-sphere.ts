import type { Vector } from '../sphere';
import { BRIGHT_WHITE, fillDisc, MIST, type Sky } from './sky';

const COS_TILT = Math.cos(0.55);
const SIN_TILT = Math.sin(0.55);

export interface Placement {
  x: number;
  y: number;
  radius: number;
}

export function drawDotSphere(
  { context }: Sky,
  points: readonly Vector[],
  rotation: number,
  place: Placement,
): void {
  const cos = Math.cos(rotation);
  const sin = Math.sin(rotation);
  for (const [x, y, z] of points) {
    const turnedX = x * cos - z * sin;
    const turnedZ = x * sin + z * cos;
    const tiltedY = y * COS_TILT - turnedZ * SIN_TILT;
    const depth = y * SIN_TILT + turnedZ * COS_TILT;
    const scale = (place.radius * 1.7) / (2.4 + depth);
    context.fillStyle = `rgb(${depth > 0.35 ? BRIGHT_WHITE : MIST})`;
    fillDisc(
      context,
      place.x + turnedX * scale,
      place.y + tiltedY * scale,
      0.7 + 0.7 * (depth + 1),
      0.18 + 0.28 * (depth + 1),
    );
  }
  context.globalAlpha = 1;
}
