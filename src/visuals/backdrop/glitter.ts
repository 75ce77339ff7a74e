import { BRIGHT_WHITE, GOLD, MIST, type Sky, TURN } from './sky';

const COLORS = [BRIGHT_WHITE, GOLD, MIST];
const NEAREST = 0.08;
const OUTSIDE = 20;

/** A spark that flies at the viewer: `z` is 1 far away and 0 at the eye. */
export interface Spark {
  x: number;
  y: number;
  z: number;
  speed: number;
  color: string;
  /** Where it stood on the screen one frame ago. */
  previous: { x: number; y: number } | null;
}

export function makeSparks(count: number): Spark[] {
  return Array.from({ length: count }, () => ({
    x: Math.random() * 2 - 1,
    y: Math.random() * 2 - 1,
    z: Math.random(),
    speed: 0.6 + Math.random() * 0.8,
    color: COLORS[Math.floor(Math.random() * COLORS.length)] ?? BRIGHT_WHITE,
    previous: null,
  }));
}

export function drawGlitter(sky: Sky, sparks: readonly Spark[], stepS: number): void {
  const { context, width, height, isStill } = sky;
  const span = Math.min(width, height) * 0.9;
  context.globalCompositeOperation = 'lighter';
  for (const spark of sparks) {
    if (!isStill) spark.z -= stepS * 0.18 * spark.speed;
    if (spark.z <= NEAREST) {
      if (!isStill) sendBack(spark);
      continue;
    }
    const scale = 0.13 / Math.max(spark.z, 0.04);
    const x = 0.5 * width + spark.x * scale * span;
    const y = 0.42 * height + spark.y * scale * span;
    const isOutside = x < -OUTSIDE || x > width + OUTSIDE || y < -OUTSIDE || y > height + OUTSIDE;
    if (isOutside) {
      // Below the nearest distance, so the next frame sends it back.
      spark.z = 0.07;
      continue;
    }
    drawSpark(context, spark, x, y, scale);
    spark.previous = { x, y };
  }
  context.globalAlpha = 1;
  context.globalCompositeOperation = 'source-over';
}

function drawSpark(
  context: CanvasRenderingContext2D,
  { previous, color, z }: Spark,
  x: number,
  y: number,
  scale: number,
) {
  const opacity = 0.7 * Math.min(1, 0.9 * (1 - z) + 0.05);
  const size = Math.min(2.2, 0.35 + 1.4 * scale);
  if (previous) {
    context.globalAlpha = 0.45 * opacity;
    context.strokeStyle = `rgb(${color})`;
    context.lineWidth = Math.max(0.4, 0.45 * size);
    context.beginPath();
    context.moveTo(previous.x, previous.y);
    context.lineTo(x, y);
    context.stroke();
  }
  context.globalAlpha = opacity;
  context.fillStyle = `rgb(${color})`;
  context.fillRect(x - size, y - size, 2 * size, 2 * size);
}

function sendBack(spark: Spark) {
  const angle = Math.random() * TURN;
  const radius = 0.2 + Math.random() * 0.9;
  spark.x = radius * Math.cos(angle);
  spark.y = radius * Math.sin(angle);
  spark.z = 1;
  spark.previous = null;
}
