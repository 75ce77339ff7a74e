/*
 * Pins the limits past which a sample counts as poor, then how a run of samples turns the shown
 * quality. The second test passes one state through stepCallQuality and hands in the time itself,
 * so it needs no clock.
 */
import { expect, it } from 'vitest';
import { type CallQuality, classifyCallSample, FIRST_QUALITY, stepCallQuality } from './quality';

const HEARD = { audioPacketsLost: 0, audioPacketsRecv: 100 };

it.each([
  ['a quiet line', {}, HEARD, 'good'],
  ['a slow line', { rttMs: 451 }, null, 'poor'],
  ['an uneven line', { audioJitterMs: 61 }, null, 'poor'],
  ['a line at its limits', { rttMs: 450, audioJitterMs: 60 }, null, 'good'],
  ['five of a hundred lost', { audioPacketsLost: 5, audioPacketsRecv: 195 }, HEARD, 'good'],
  ['six of a hundred lost', { audioPacketsLost: 6, audioPacketsRecv: 194 }, HEARD, 'poor'],
  ['nothing sent, nothing lost', HEARD, HEARD, 'good'],
] as const)('judges %s', (_, now, before, verdict) => {
  expect(classifyCallSample(before, now)).toBe(verdict);
});

it('needs two poor samples to turn poor, and three good ones and five seconds to return', () => {
  const samples: [atMs: number, CallQuality][] = [
    [0, 'poor'],
    [1_500, 'good'],
    [3_000, 'poor'],
    [4_500, 'poor'],
    [6_000, 'good'],
    [7_500, 'good'],
    [9_000, 'good'],
    [10_500, 'good'],
  ];
  let state = FIRST_QUALITY;
  // Poor begins at 4 500. At 9 000 the third good sample is in, but only 4 500 ms have passed, so
  // it stays poor; at 10 500 it is 6 000 ms and good returns.
  const seen = samples.map(([atMs, verdict]) => {
    state = stepCallQuality(state, verdict, atMs);
    return state.quality;
  });
  expect(seen).toEqual(['good', 'good', 'good', 'poor', 'poor', 'poor', 'poor', 'good']);
});
