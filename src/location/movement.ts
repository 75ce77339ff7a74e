import { distanceMeters, type Place } from './mercator';

const SPEED_WINDOW_MS = 3 * 3_600_000;
const SPEED_MIN = 0.5;
const SPEED_MAX = 55;
const SPEED_SAMPLES_MAX = 800;
/** A worse fix tells nothing about the speed. */
const EXACT_ENOUGH_M = 45;
const GEO_TRAIL_MS = 5 * 60_000;
const GEO_TRAIL_MAX = 40;
const FIXES_APART_S = { min: 1.2, max: 90 };

/** In metres per second. */
export interface SpeedSample {
  readonly ts: number;
  readonly speed: number;
}

export interface TrailPoint extends Place {
  readonly ts: number;
}

/** What is known of somebody's way until now. */
export interface Movement extends TrailPoint {
  readonly speeds: readonly SpeedSample[];
  readonly trail: readonly TrailPoint[];
  /** The highest of the last hours. */
  readonly maxSpeed?: number;
}

export interface Fix extends TrailPoint {
  readonly speed?: number;
  /** In metres. */
  readonly accuracy?: number;
}

/** `knownMaximum`: what the person's own device has measured. */
export function moveOn(previous: Movement | undefined, fix: Fix, knownMaximum = 0): Movement {
  const { lat, lon, ts, speed = 0, accuracy = 0 } = fix;
  const isUseful = speed >= SPEED_MIN && accuracy <= EXACT_ENOUGH_M;
  const current = isUseful ? speed : previous && speedBetween(previous, fix);
  const speeds = addSpeedSample(previous?.speeds ?? [], current, ts);
  const maxSpeed = Math.max(knownMaximum, ...speeds.map((sample) => sample.speed));
  return {
    ...{ lat, lon, ts, speeds },
    trail: extendTrail(previous?.trail ?? [], { lat, lon, ts }),
    ...(maxSpeed >= SPEED_MIN && { maxSpeed }),
  };
}

function addSpeedSample(
  samples: readonly SpeedSample[],
  speed: number | undefined,
  now: number,
): readonly SpeedSample[] {
  const recent = samples.filter(({ ts }) => ts >= now - SPEED_WINDOW_MS);
  if (speed === undefined || speed < SPEED_MIN || speed > SPEED_MAX) return recent;
  return [...recent, { ts: now, speed }].slice(-SPEED_SAMPLES_MAX);
}

function speedBetween(from: TrailPoint, to: TrailPoint): number | undefined {
  const seconds = (to.ts - from.ts) / 1000;
  const isComparable = seconds >= FIXES_APART_S.min && seconds <= FIXES_APART_S.max;
  return isComparable ? distanceMeters(from, to) / seconds : undefined;
}

function extendTrail(trail: readonly TrailPoint[], point: TrailPoint): readonly TrailPoint[] {
  return [...trail, point].filter(({ ts }) => point.ts - ts < GEO_TRAIL_MS).slice(-GEO_TRAIL_MAX);
}
