/*
 * Checks the timing rules of the player's leader against a fixed little timeline, with plain
 * numbers for the clock so that nothing waits. The shared fixtures are a track started at 0, a
 * riddle about it and a sleep timer; `due` lays a patch over them and asks what a given moment
 * changes. Riddle and timer are both due at 8000, so one call can be seen to settle both.
 */
import { expect, it } from 'vitest';
import { INITIAL_PLAYBACK, startTrackState } from './playback';
import { quizStartOffset } from './quiz';
import { roomsStore } from './store';
import { dueChange, quizWinner, sleepAfterMinutes, sleepAfterTrack, volumeAt } from './timers';
import type { QuizState, RoomsTrack } from './types';

const round = { id: 'round', trackId: 'song', startsAt: 1500, endsAt: 6500 };
const press = (peerId: string, at: number) => ({ peerId, name: `${peerId}!`, at });
const quiz: QuizState = { round, pressed: false, presses: [press('boris', 3000)], result: null };
const sleep = { at: 8000, fadeMs: 4000 };
/**
 * Started at 0, the track sounds from 1500 on, so at 8000 it stands at 6500 ms.
 */
const playback = startTrackState({ ...INITIAL_PLAYBACK, djId: 'anna' }, 'song', 0);
const track = (id: string, durationMs: number) => ({ id, durationMs }) as RoomsTrack;
const queue = [track('song', 60_000), track('next', 60_000)];
const state = { ...roomsStore.getState(), playback, queue };
/**
 * The store's first state has no riddle and no timer, so each test patches in just what it needs.
 */
const due = (patch: Partial<typeof state>, now: number) =>
  dueChange({ ...state, ...patch }, now, (id) => `name of ${id}`);

it('stops for the night and ends a riddle in one change, with one pause', () => {
  expect(due({ sleep, quiz }, 7999)).toBeNull();
  // The riddle is over at 6500 + 1500 = 8000, the very moment of the timer. A `rev` raised by one
  // shows that the two reasons share a single pause.
  expect(due({ sleep, quiz }, 8000)).toEqual({
    playback: { ...playback, rev: playback.rev + 1, paused: true, positionMs: 6500, t0: 8000 },
    sleep: null,
    notice: 'Таймер сна: музыка остановлена у всех.',
    quiz: { ...quiz, result: { winner: 'boris!', title: 'name of song' } },
  });
});

it('leaves the music alone when a riddle ends that no longer plays', () => {
  const other = startTrackState(playback, 'next', 4000);
  const change = due({ quiz: { ...quiz, presses: [] }, playback: other }, 8000);
  // `toEqual` would also catch a `playback` here: the riddle's track is no longer the one playing,
  // so the result comes without a pause.
  expect(change).toEqual({
    quiz: { ...quiz, presses: [], result: { winner: null, title: 'name of song' } },
  });
});

it('begins the next track, but not in the middle of a riddle', () => {
  // Sounding from 1500 on, a track of 5000 ms ends at 6500, while the riddle about it is still
  // open.
  const short = [track('song', 5000), track('next', 60_000)];
  expect(due({ queue: short }, 6499)).toBeNull();
  expect(due({ queue: short }, 6500)).toMatchObject({ playback: { trackId: 'next', t0: 8000 } });
  expect(due({ queue: short, quiz }, 6500)).toBeNull();
});

it.each([
  ['the first one', [press('boris', 3000), press('anna', 2000)], 'anna'],
  ['of two at once the smaller id', [press('boris', 2000), press('anna', 2000)], 'anna'],
  ['nobody who pressed before it began', [press('anna', 1499), press('boris', 1500)], 'boris'],
  ['whoever pressed on a slow line', [press('anna', 8000)], 'anna'],
  ['nobody after that', [press('anna', 8001)], undefined],
])('lets win: %s', (_who, presses, winner) => {
  // The round takes presses from 1500 to 8000, both ends included.
  expect(quizWinner(presses, round)?.peerId).toBe(winner);
});

it.each([
  [4000, 1, 0],
  [100_000, 0, 10_000],
  [100_000, 1, 85_000],
])('plays of %i ms, by a chance of %i, the part from %i ms on', (duration, chance, offset) => {
  expect(quizStartOffset(duration, chance)).toBe(offset);
});

it('grows quiet before it stops, and is as loud as ever without a timer', () => {
  expect([3000, 4000, 6000, 7000, 8000].map((now) => volumeAt(sleep, now))).toEqual([
    ...[1, 1, 0.5, 0.25, 0],
  ]);
  expect(volumeAt(null, 8000)).toBe(1);
  expect(sleepAfterTrack(140_000, 1000)).toEqual({ at: 141_000, fadeMs: 30_000 });
  // With 1001 ms left the fade is half of that, rounded down, not the usual 30 seconds.
  expect(sleepAfterTrack(1001, 1000)).toEqual({ at: 2001, fadeMs: 500 });
  expect(sleepAfterMinutes(0, 1000)).toEqual({ at: 61_000, fadeMs: 30_000 });
});
