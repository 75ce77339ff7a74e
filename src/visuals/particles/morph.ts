import { PARTICLE_SHAPES } from './shapes';

/** Where a figure stands: its centre and size in layout pixels. */
export interface MorphLayout {
  cx: number;
  cy: number;
  /** Pixels per figure unit at depth 1. */
  span: number;
  /** Side of the smallest square. */
  dot: number;
}

const WIDE = 900;

export function pickRandomShape(random: () => number = Math.random): number {
  return Math.min(PARTICLE_SHAPES.length - 1, Math.floor(random() * PARTICLE_SHAPES.length));
}

export function nextShape(shape: number): number {
  return (shape + 1) % PARTICLE_SHAPES.length;
}

/** Centred, or beside the login form on a wide window and above it on a narrow one. */
export function morphLayout(width: number, height: number, centred: boolean): MorphLayout {
  const shorter = Math.min(width, height);
  const dot = width >= WIDE ? 1.45 : 1.2;
  if (centred) return { cx: 0.5 * width, cy: 0.44 * height, span: 0.46 * shorter, dot };
  if (width < WIDE) {
    return { cx: 0.5 * width, cy: Math.min(0.22 * height, 190), span: 0.3 * shorter, dot };
  }
  const left = Math.max(0.1 * width, 96) + 360;
  const rest = Math.max(1, width - left);
  const span = Math.min(0.62 * rest, 0.62 * height);
  return { cx: left + 0.5 * rest, cy: 0.5 * height, span, dot };
}
