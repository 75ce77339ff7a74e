interface Size {
  width: number;
  height: number;
}

const WANTED = { width: 1180, height: 760 };
const LEAST = { width: 720, height: 560 };

/**
 * What a new window measures on a screen with so much room beside the task bar. The system would let
 * it reach over the edge, with the field for messages outside.
 */
export function fitWindow(room: Size): Size & { minWidth: number; minHeight: number } {
  const within = ({ width, height }: Size): Size => ({
    width: Math.min(width, room.width),
    height: Math.min(height, room.height),
  });
  const least = within(LEAST);
  return { ...within(WANTED), minWidth: least.width, minHeight: least.height };
}
