/*
 * Places the points of figures that consist of several parts: a satellite, a globe and a hand.
 * Each exported function writes the points from `from` up to but not including `to`, so a caller
 * can put several figures side by side in one buffer. A point's place within that range decides
 * which part it belongs to, and scatter comes from hashing its number in the whole buffer, so the
 * same range gives the same figure again.
 */
import { hashUnit, type PointBuffer, TURN, writePoint } from './points';

// The golden section as a share of a turn, as coarse as these clouds need it.
const GOLDEN_SHARE = 0.618;

/** A ball with two rods, a body in its middle and a small disc above. */
export function satellitePoints(
  buffer: PointBuffer,
  from: number,
  to: number,
  size: number,
  scale: number,
  lift: number,
): void {
  const count = to - from;
  // Of 100 points the body gets 0 to 27, the rods 28 to 49, the disc 50 to 63 and the ball the
  // other 36. What rounding down leaves over goes to the ball.
  const rodsFrom = Math.floor(0.28 * count);
  const discFrom = rodsFrom + Math.floor(0.22 * count);
  const ballFrom = discFrom + Math.floor(0.14 * count);
  const ballRadius = 0.18 + 0.62 * size;

  for (let k = 0; k < count; k++) {
    const index = from + k;
    const h = (salt: number) => hashUnit(index, salt);
    const put = (x: number, y: number, z: number) =>
      writePoint(buffer, index, x * scale, y * scale + lift, z * scale);

    if (k < rodsFrom) {
      // The body is three overlapping boxes that take turns: a wide one, a tall one and a small
      // one on top.
      if (k % 3 === 0) put(0.22 * (h(1) - 0.5), 0.16 * (h(2) - 0.5), 0.1 * (h(3) - 0.5));
      else if (k % 3 === 1) put(0.16 * (h(1) - 0.5), 0.22 * (h(2) - 0.5), 0.08 * (h(3) - 0.5));
      else put(0.08 * (h(4) - 0.5), 0.12 + 0.08 * h(1), 0.08 * (h(2) - 0.5));
    } else if (k < discFrom) {
      // Odd points go to the right rod, even ones to the left. Each runs from 0.2 to 0.58, so at
      // size 0.6, where the ball's radius is 0.552, the tips just stick out.
      const side = k % 2 === 1 ? 1 : -1;
      put(side * (0.2 + 0.38 * h(1)), 0.08 * (h(2) - 0.5), 0);
    } else if (k < ballFrom) {
      const angle = TURN * h(1);
      const radius = 0.04 + 0.1 * h(2);
      put(radius * Math.cos(angle), 0.22 + 0.35 * radius * Math.sin(angle), 0.06);
    } else {
      // The spiral counts from the ball's own first point, so it covers the whole ball. The lower
      // limit of 1 keeps the divisor from being 0.
      const [x, y, z] = spiralPoint(k - ballFrom, Math.max(1, count - ballFrom));
      put(ballRadius * x, ballRadius * y, ballRadius * z);
    }
  }
}

/**
 * Angles in radians, turned into points on the unit sphere with y up, so that globePoints can mix
 * them with its own points.
 */
const LANDMASSES = [
  { latitude: 0.35, longitude: 0.4 },
  { latitude: -0.25, longitude: 2.1 },
  { latitude: 0.05, longitude: 4.2 },
].map(({ latitude, longitude }) => [
  Math.cos(latitude) * Math.cos(longitude),
  Math.sin(latitude),
  Math.cos(latitude) * Math.sin(longitude),
]) as [number, number, number][];

/** A globe whose every third point gathers at one of three landmasses. */
export function globePoints(
  buffer: PointBuffer,
  from: number,
  to: number,
  radius: number,
  lift: number,
): void {
  for (let k = 0; k < to - from; k++) {
    let [x, y, z] = spiralPoint(k, to - from);
    // Points 0, 3 and 6 go to landmasses 0, 1 and 2, and point 9 begins again at 0.
    const land = k % 3 === 0 ? LANDMASSES[(k / 3) % 3] : undefined;
    if (land) {
      x = 0.35 * x + 0.65 * land[0];
      y = 0.35 * y + 0.65 * land[1];
      z = 0.35 * z + 0.65 * land[2];
      // A mix of two points on the sphere lies inside it. Dividing by the length brings it back to
      // the surface, and the 1 avoids dividing by zero.
      const length = Math.hypot(x, y, z) || 1;
      x /= length;
      y /= length;
      z /= length;
    }
    writePoint(buffer, from + k, radius * x, radius * y + lift, radius * z);
  }
}

const FINGERS = 5;
/**
 * Where each finger ends, for the right hand; the left one mirrors x but not y.
 */
const FINGER_TIPS = [
  [0.12, 0.28],
  [0.045, 0.02],
  [0.12, -0.16],
  [0.2, -0.3],
  [0.32, 0.2],
] as const;

/** One hand, the left one for a negative side, reaching for the other across the middle. */
export function handPoints(buffer: PointBuffer, from: number, to: number, side: number): void {
  const s = side < 0 ? -1 : 1;
  const count = Math.max(1, to - from);
  const palm = Math.floor(0.34 * count);
  // Of 100 points 34 make the palm and each finger gets 13, but the last gets 14, because it takes
  // the remainder.
  const perFinger = Math.floor((count - palm) / FINGERS);
  const palmX = 0.62 * s;
  const palmY = 0.05 * s;

  for (let index = from; index < to; index++) {
    const k = index - from;
    if (k < palm) {
      const angle = TURN * hashUnit(index, 1);
      // The square root spreads the points evenly over the palm; without it they would crowd in
      // the middle.
      const radius = 0.18 * Math.sqrt(hashUnit(index, 2));
      const x = palmX + radius * Math.cos(angle);
      const y = palmY + 0.65 * radius * Math.sin(angle);
      writePoint(buffer, index, 1.35 * x, 1.35 * y, 0.05 * (hashUnit(index, 3) - 0.5));
      continue;
    }
    // Without the upper limit the last of those 100 points would land on finger 5, as 65 / 13 is
    // 5, and there are only 0 to 4.
    const finger = Math.min(FINGERS - 1, Math.floor((k - palm) / Math.max(1, perFinger)));
    const [tipX, tipY] = FINGER_TIPS[finger] ?? FINGER_TIPS[0];
    const isLast = finger === FINGERS - 1;
    const length = isLast ? count - palm - perFinger * finger : perFinger;
    const along = (k - palm - perFinger * finger) / Math.max(1, length);
    const jitter = 0.028 * (hashUnit(index, 4) - 0.5);
    const x = palmX * (1 - along) + tipX * s * along + jitter;
    const y = palmY * (1 - along) + tipY * along + jitter;
    writePoint(buffer, index, 1.35 * x, 1.35 * y, 0);
  }
}

function spiralPoint(k: number, count: number): [number, number, number] {
  // Equal steps in height give equal areas on a sphere. The half keeps points off the poles: two
  // points stand at heights 0.5 and -0.5.
  const polar = Math.acos(1 - (2 * (k + 0.5)) / count);
  const azimuth = TURN * (k + 1) * GOLDEN_SHARE;
  const ring = Math.sin(polar);
  return [ring * Math.cos(azimuth), Math.cos(polar), ring * Math.sin(azimuth)];
}
