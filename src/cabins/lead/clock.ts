const WINDOW_MS = 10 * 60_000;
const MAX_SAMPLES = 24;
const MAX_ROUND_TRIP_MS = 30_000;
/** Round trips that differ by less tell equally well. */
const AS_GOOD_MS = 5;

/** A question to the leader: asked, heard there, answered there, and the answer heard here. */
export interface ClockSample {
  readonly t1: number;
  readonly t2: number;
  readonly t3: number;
  readonly t4: number;
}

export interface ClockEstimate {
  /** By how much the leader's clock is ahead. */
  readonly offsetMs: number;
  readonly roundTripMs: number;
}

/** Goes on evenly, whoever sets the computer's clock right in the middle of a song. */
export function steadyNow(): number {
  return performance.timeOrigin + performance.now();
}

/** With the new sample, and without those that are too old, or contradict it. */
export function addClockSample(
  samples: readonly ClockSample[],
  sample: ClockSample,
): readonly ClockSample[] {
  const recent = samples.filter(({ t4 }) => sample.t4 - t4 <= WINDOW_MS);
  const roundTrip = roundTripOf(sample);
  if (!(roundTrip >= 0 && roundTrip <= MAX_ROUND_TRIP_MS)) return recent;
  // After a sleep one of the clocks stands elsewhere, and the older samples tell of the time before.
  const kept = recent.filter(
    (other) =>
      Math.abs(offsetOf(other) - offsetOf(sample)) <= (roundTripOf(other) + roundTrip) / 2 + 1,
  );
  return [...(kept.length < recent.length ? [] : kept), sample].slice(-MAX_SAMPLES);
}

/** By the quickest answer; of those that are as quick, by the newest. */
export function bestClockEstimate(samples: readonly ClockSample[]): ClockEstimate | null {
  const [first, ...others] = samples;
  if (!first) return null;
  const best = others.reduce((chosen, sample) => {
    const gain = roundTripOf(chosen) - roundTripOf(sample);
    const isBetter = gain > AS_GOOD_MS || (gain >= -AS_GOOD_MS && sample.t4 > chosen.t4);
    return isBetter ? sample : chosen;
  }, first);
  return { offsetMs: offsetOf(best), roundTripMs: roundTripOf(best) };
}

const offsetOf = ({ t1, t2, t3, t4 }: ClockSample): number => (t2 - t1 + (t3 - t4)) / 2;
const roundTripOf = ({ t1, t2, t3, t4 }: ClockSample): number => t4 - t1 - (t3 - t2);
