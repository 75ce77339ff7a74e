/** The scenes whose figures are made of dots about a sphere. */

import { fibonacciSphere, type Vector } from '../sphere';
import {
  cosineEase,
  cubicInOut,
  drawDepthSorted,
  fract,
  type SceneFrame,
  type ScenePoint,
  sceneDot,
  TAU,
  turnAndTilt,
} from './frame';

const GOLDEN_ANGLE = 2.399963;
const RING_TILT = 0.52;
const RING_LEAN = -0.24;
const RING_CAMERA = 8;

/**
 * Both spheres are built once and shared by all frames. The scenes map them to new points, so
 * sorting by depth leaves them as they are.
 */
const SPHERE_POINTS = fibonacciSphere(420);
const SPHERE_POINTS_SMALL = fibonacciSphere(260);

const RING_PARTICLES = Array.from({ length: 950 }, (_, index) => {
  // The root puts more particles outwards, where the ring has more room. Radii run from 1.24 up to
  // 2.44.
  const radius = 1.24 + 1.2 * Math.sqrt(fract(index * 0.754877666));
  return {
    // Moving these out leaves a dark gap in the ring.
    radius: radius > 1.76 && radius < 1.87 ? radius + 0.12 : radius,
    angle: index * GOLDEN_ANGLE,
    lift: (fract(index * 0.56984) - 0.5) * 0.024,
  };
});

/** A planet with a ring. */
export function drawOrbitsScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const points: ScenePoint[] = SPHERE_POINTS.map((point) => ({
    at: turnAndTilt(point, time * 0.22, 0.55),
    color: paper,
    alpha: 0.85,
    size: 0.9,
  }));
  for (const { radius, angle, lift } of RING_PARTICLES) {
    // Inner particles go round faster, as in a real ring: about 1.09 radians a second at radius
    // 1.24, and 0.39 at 2.44.
    const turned = angle + (time * 1.5) / radius ** 1.5;
    const at = leanRing([Math.cos(turned) * radius, lift, Math.sin(turned) * radius]);
    // The planet is only dots with gaps between them, so particles behind it would shine through
    // even when drawn first.
    if (isBehindPlanet(at)) continue;
    points.push({ at, color: accent, alpha: 0.65 + 0.3 * fract(0.27 * angle), size: 0.64 });
  }
  // The camera must be the one `isBehindPlanet` reckons with, or the hidden part wouldn't fit the
  // planet's outline.
  drawDepthSorted(frame, points, {
    scale: Math.min(0.15 * height, 0.115 * width),
    cx: 0.68 * width,
    camera: RING_CAMERA,
  });
}

/** A thread wound about a sphere, now loosely, now tightly. */
export function drawRingsScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const phase = time / 10;
  // Goes from 2 windings to 8 and back in 10 seconds.
  const windings = 2 + 6 * cosineEase(phase);
  const points = Array.from({ length: 580 }, (_, index): ScenePoint => {
    // The dots travel along the thread from pole to pole. At the poles the alpha falls to 0, which
    // hides the jump from the end back to the start.
    const share = fract(index / 580 + phase);
    const polar = Math.PI * share;
    const azimuth = TAU * (share * windings + phase);
    const alpha = Math.sin(polar) ** 0.45;
    return {
      at: turnAndTilt(onSphere(polar, azimuth), 0.3, 0.36),
      color: index % 15 < 5 ? paper : accent,
      alpha,
      size: 0.6 + 0.55 * alpha,
    };
  });
  drawDepthSorted(frame, points, { scale: 0.3 * Math.min(width, height) });
}

/** Two worlds and what travels between them. */
export function drawNodesScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const scale = Math.min(0.155 * height, 0.115 * width);
  const [left, right, cy] = [0.56 * width, 0.85 * width, 0.53 * height];
  drawDepthSorted(frame, morphSphere(time, paper), { scale, cx: left, cy });
  // The right world is smaller and 0.6 seconds ahead, so the two don't change in step.
  drawDepthSorted(frame, morphSphere(time + 0.6, accent), { scale: 0.85 * scale, cx: right, cy });
  for (let step = 0; step < 40; step++) {
    const share = step / 39;
    // One crest runs from left to right in about 3.1 seconds, the time in which `2 * time` grows
    // by a full turn.
    const pulse = (1 + Math.cos(TAU * share - 2 * time)) / 2;
    const x = left + share * (right - left);
    const y = cy - Math.sin(Math.PI * share) * 0.65 * scale;
    sceneDot(frame, x, y, 0.65 + 0.5 * pulse, accent, 0.13 + 0.4 * pulse);
  }
}

/** A sphere that opens into a galaxy of three arms. */
export function drawGridScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame;
  const open = cubicInOut(cosineEase(time / 12));
  // Is 0 for the closed sphere and the open galaxy, and 1 halfway, so the extra scatter shows only
  // during the change.
  const midway = 4 * open * (1 - open);
  const points = SPHERE_POINTS.map(([x, y, z], index): ScenePoint => {
    // The remainder picks one of three arms 120 degrees apart, and the growing index winds it.
    // Point 4 is on the second arm, at 2.09 + 0.32 = 2.41 radians.
    const angle = ((index % 3) * TAU) / 3 + 0.08 * index;
    const radius = 0.3 + 0.75 * fract(0.618 * index);
    // Each coordinate goes from its place on the sphere to its place in the galaxy as `open` grows
    // from 0 to 1. A small sway in x goes on throughout.
    const moved: Vector = [
      x + (Math.cos(angle) * radius - x) * open + 0.018 * Math.sin(0.6 * time + index),
      y + (0.75 * Math.sin(angle) * radius - y) * open - 0.05 * midway * Math.sin(index),
      z + (0.3 * z - z) * open,
    ];
    return {
      at: turnAndTilt(moved, 0.18 + 0.2 * Math.sin(0.2 * time), 0.2),
      color: index % 5 === 0 ? paper : accent,
      alpha: 0.85,
      size: 0.9,
    };
  });
  drawDepthSorted(frame, points, { scale: 0.29 * Math.min(width, height) });
}

/** A turning sphere that flattens towards its equator and swells again. */
function morphSphere(time: number, color: string): ScenePoint[] {
  const phase = time / 7.5;
  // Stays below 1, so the sphere never shrinks to a bare line at the equator.
  const flatness = 0.88 * cosineEase(phase);
  return SPHERE_POINTS_SMALL.map(([x, y, z]) => {
    const polar = Math.acos(y);
    // Moves each point along its meridian towards the equator. At the flattest, the north pole's
    // angle of 0 becomes 0.88 * 90 = 79 degrees.
    const moved = polar + (Math.PI / 2 - polar) * flatness;
    return {
      at: turnAndTilt(onSphere(moved, Math.atan2(z, x)), 0.42 * TAU * phase, 0.45),
      color,
      alpha: 0.95,
      size: 0.85 + 0.3 * flatness,
    };
  });
}

/**
 * The polar angle is 0 at y 1 and half of pi at the equator. The result has length 1.
 */
function onSphere(polar: number, azimuth: number): Vector {
  const ring = Math.sin(polar);
  return [Math.cos(azimuth) * ring, Math.cos(polar), Math.sin(azimuth) * ring];
}

/**
 * Tilts the ring first, then rolls it in the plane of the screen. The roll leaves z alone, so it
 * doesn't change the depth order.
 */
function leanRing(point: Vector): Vector {
  const [x, y, z] = turnAndTilt(point, 0, RING_TILT);
  const [cos, sin] = [Math.cos(RING_LEAN), Math.sin(RING_LEAN)];
  return [x * cos - y * sin, x * sin + y * cos, z];
}

/**
 * Applies the perspective of `drawDepthSorted` and compares with the planet's radius of 1. At z
 * -1.5, a point 0.5 from the axis appears at 0.5 * 8 / 9.5 = 0.42 and is hidden; one at 1.4
 * appears at 1.18 and stays.
 */
function isBehindPlanet([x, y, z]: Vector): boolean {
  return z < 0 && (Math.hypot(x, y) * RING_CAMERA) / (RING_CAMERA - z) < 1;
}
