/*
 * Checks the playback rules as pure functions, with the time passed in as a number, so no clock or
 * player is needed. The cases share three records built from one another: one that is led, one
 * that runs and one that is paused. None of the functions changes its input, which is what lets
 * the cases share them.
 */
import { describe, expect, it } from 'vitest';
import { formatDuration, formatSeconds } from './format';
import {
  claimDjState,
  countdownAt,
  driftCorrection,
  hasEnded,
  INITIAL_PLAYBACK,
  nextTrackState,
  pauseState,
  positionAt,
  releaseDjState,
  resumeState,
  seekState,
  startTrackState,
  stopState,
} from './playback';
import type { RoomsTrack } from './types';

const LENGTH = 60_000;
const led = claimDjState(INITIAL_PLAYBACK, 'anna');
/**
 * Started at 10,000 with the usual delay of 1500, so t0 is 11,500.
 */
const running = startTrackState(led, 'song', 10_000);
/**
 * Paused 500 ms after t0, which is the position it keeps.
 */
const paused = pauseState(running, LENGTH, 12_000);

// Going on at 20,000 sets t0 to 21,500, so at 21,000 there are 500 ms left and the position still
// waits at 500. The release at 13,500 freezes the track 2000 ms after t0.
it.each([
  // [what, state, moment, position, countdown, over]
  ['nothing', led, 99_000, 0, 0, false],
  ['about to begin', running, 11_000, 0, 500, false],
  ['running', running, 12_000, 500, 0, false],
  ['at its end', running, 11_500 + LENGTH, LENGTH, 0, true],
  ['long after it', running, 999_000, LENGTH, 0, true],
  ['paused', paused, 999_000, 500, 0, false],
  ['paused before it began', pauseState(running, LENGTH, 11_000), 999_000, 0, 0, false],
  ['about to go on', resumeState(paused, 20_000), 21_000, 500, 500, false],
  ['stopped', stopState(running), 999_000, 0, 0, false],
  ['left by its leader', releaseDjState(running, LENGTH, 13_500), 999_000, 2000, 0, false],
] as const)('knows where a track is: %s', (_what, playback, now, position, countdown, isOver) => {
  expect(positionAt(playback, LENGTH, now)).toBe(position);
  expect(countdownAt(playback, now)).toBe(countdown);
  expect(hasEnded(playback, LENGTH, now)).toBe(isOver);
});

it('plays on without an end where nobody knows the length', () => {
  // Without a length nothing caps the position: 999,000 less 11,500.
  expect(positionAt(running, 0, 999_000)).toBe(987_500);
  expect(hasEnded(running, 0, 999_000)).toBe(false);
});

describe('a jump', () => {
  it.each([
    ['before the beginning', -5, LENGTH, 0],
    ['beyond the end', LENGTH + 1, LENGTH, LENGTH],
    ['into a track of unknown length', 999_000, 0, 999_000],
  ])('%s', (_where, target, length, position) => {
    // A running track gets a new countdown, 20,000 plus 1500; a paused one just takes the moment
    // of the jump.
    expect(seekState(running, target, length, 20_000)).toMatchObject({
      ...{ positionMs: position, t0: 21_500, rev: running.rev + 1 },
    });
    expect(seekState(paused, target, length, 20_000)).toMatchObject({
      ...{ positionMs: position, t0: 20_000, paused: true },
    });
  });
});

it('stays the same record when nothing changes', () => {
  // toBe asks for the very same object, so rev hasn't gone up either.
  expect(resumeState(running, 20_000)).toBe(running);
  expect(pauseState(paused, LENGTH, 20_000)).toBe(paused);
  expect(resumeState(led, 20_000)).toBe(led);
  expect(seekState(led, 1, LENGTH, 20_000)).toBe(led);
});

it('goes on through the queue and ends with it', () => {
  const queue = ['song', 'next'].map((id) => ({ id }) as RoomsTrack);
  const next = nextTrackState(running, queue, 80_000);
  expect(next).toMatchObject({ trackId: 'next', t0: 81_500, positionMs: 0, djId: 'anna' });
  // "next" is the last in the queue, so going on from it stops the playback.
  expect(nextTrackState(next, queue, 90_000)).toMatchObject({ trackId: null, paused: true });
});

// Below 40 ms nothing happens, from 40 the speed changes by 0.03 against the drift, and from 250
// the player jumps at normal speed.
it.each([
  [39, 1, false],
  [40, 0.97, false],
  [-100, 1.03, false],
  [249, 0.97, false],
  [250, 1, true],
  [-250, 1, true],
])('brings a player that is %i ms ahead to its place', (driftMs, speed, isJump) => {
  expect(driftCorrection(5000, 5000 + driftMs)).toEqual({ speed, isJump });
});

it('writes times as people read them', () => {
  // Parts of a second are dropped, not rounded: 59,999 ms reads 0:59.
  expect([3_723_000, 59_999, -1, Number.NaN].map(formatDuration)).toEqual([
    ...['1:02:03', '0:59', '0:00', '0:00'],
  ]);
  expect(formatSeconds(1500)).toBe('1.5 с');
});
