/*
 * Turns connection statistics into a good or poor verdict that doesn't flicker. classifyCallSample
 * judges one sample, taking loss from how far the counters grew since the sample before;
 * stepCallQuality folds such verdicts into a state that the caller keeps and passes back, starting
 * from FIRST_QUALITY.
 */
import type { CallStats } from '../../../media/peer/call-stats';

const SLOW_RTT_MS = 450;
const ROUGH_JITTER_MS = 60;
const LOSS_LIMIT = 0.05;
const POOR_RUN = 2;
const GOOD_RUN = 3;
const LEAST_POOR_MS = 5_000;

export type CallQuality = 'good' | 'poor';

export interface CallQualityState {
  quality: CallQuality;
  /** How many samples in a row said so. */
  poorRun: number;
  goodRun: number;
  /**
   * The nowMs of the last turn to poor. It stays after a recovery and matters only while the
   * quality is poor.
   */
  poorSince: number;
}

export const FIRST_QUALITY: CallQualityState = {
  quality: 'good',
  poorRun: 0,
  goodRun: 0,
  poorSince: 0,
};

export function classifyCallSample(before: CallStats | null, now: CallStats): CallQuality {
  const { rttMs = 0, audioJitterMs = 0 } = now;
  if (rttMs > SLOW_RTT_MS || audioJitterMs > ROUGH_JITTER_MS) return 'poor';
  if (!before) return 'good';
  const lost = grown(before.audioPacketsLost, now.audioPacketsLost);
  const received = grown(before.audioPacketsRecv, now.audioPacketsRecv);
  // Multiplying instead of dividing keeps an idle line good, as 0 > 0 is false. Five lost and 95
  // received is still good, six and 94 is poor.
  return lost > LOSS_LIMIT * (lost + received) ? 'poor' : 'good';
}

/** A single bad moment changes nothing, and what has been poor must prove itself for a while. */
export function stepCallQuality(
  state: CallQualityState,
  verdict: CallQuality,
  nowMs: number,
): CallQualityState {
  const poorRun = verdict === 'poor' ? state.poorRun + 1 : 0;
  const goodRun = verdict === 'good' ? state.goodRun + 1 : 0;
  if (state.quality === 'good' && poorRun >= POOR_RUN) {
    return { quality: 'poor', poorRun, goodRun, poorSince: nowMs };
  }
  const hasRecovered = goodRun >= GOOD_RUN && nowMs - state.poorSince >= LEAST_POOR_MS;
  const quality = state.quality === 'poor' && hasRecovered ? 'good' : state.quality;
  return { ...state, quality, poorRun, goodRun };
}

/**
 * A counter that has fallen counts as no growth, a missing one as 0.
 */
function grown(before = 0, now = 0): number {
  return Math.max(0, now - before);
}
