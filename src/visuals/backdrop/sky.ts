/** What every figure of the backdrop draws on: a context in layout pixels and the sky's size. */
export interface Sky {
  context: CanvasRenderingContext2D;
  width: number;
  height: number;
  /** Phones get fewer and slower elements. */
  isPhone: boolean;
  /** Nothing may move: the sky is a still picture. */
  isStill: boolean;
}

export const TURN = 2 * Math.PI;

// The sky keeps its colours in every look.
export const STAR_WHITE = '236, 238, 245';
export const BRIGHT_WHITE = '233, 236, 244';
export const GOLD = '214, 173, 96';
export const MIST = '198, 204, 219';
export const DEEP_BLACK = '6, 6, 11';

export function fillDisc(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  opacity: number,
): void {
  context.globalAlpha = opacity;
  context.beginPath();
  context.arc(x, y, radius, 0, TURN);
  context.fill();
}
