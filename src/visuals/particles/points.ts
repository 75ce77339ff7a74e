/** Three numbers per point, one after the other: x, y (up) and z (away from the viewer). */
export type PointBuffer = Float32Array<ArrayBuffer>;

export const TURN = 2 * Math.PI;

/** A fixed number in [0, 1) for every index and salt: a figure is the same each time it forms. */
export function hashUnit(index: number, salt: number): number {
  let hash = (Math.imul(index + 1, 374761393) + Math.imul(salt, 668265263)) >>> 0;
  hash = Math.imul(hash ^ (hash >>> 13), 1274126177);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}

export function writePoint(
  buffer: PointBuffer,
  index: number,
  x: number,
  y: number,
  z: number,
): void {
  buffer[3 * index] = x;
  buffer[3 * index + 1] = y;
  buffer[3 * index + 2] = z;
}
