export type Vector = readonly [x: number, y: number, z: number];

const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5));

/** The i-th of n points spread evenly over the unit sphere, from the north pole downwards. */
export function fibonacciPoint(index: number, count: number): Vector {
  const y = 1 - (2 * index) / Math.max(1, count - 1);
  const ring = Math.sqrt(Math.max(0, 1 - y * y));
  const turn = index * GOLDEN_ANGLE;
  return [Math.cos(turn) * ring, y, Math.sin(turn) * ring];
}

export function fibonacciSphere(count: number): Vector[] {
  return Array.from({ length: count }, (_, index) => fibonacciPoint(index, count));
}
