/*
 * Plays one quiz round from start to end on the real modules: who may start it, what it can be
 * made of, when a press counts and how the winner gets known. The steps build on each other, so
 * their order matters. Instead of waiting for the round, the test moves its times with `setRound`.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { makeSound, openCabin, rooms } from './cabin.fixture';
import { syncedNow } from './clock';
import { claimDj, enqueueRoomFile } from './dj';
import { leaveRoom } from './leave';
import { buzzQuiz, closeQuiz, startQuizRound } from './quiz';
import { DJ_ONLY, DONE } from './result';
import { roomsStore } from './store';

afterEach(leaveRoom);

const refused = (message: string) => ({ ok: false, message });

/** As if the round had begun earlier. */
function setRound(startsAt: number, endsAt: number): void {
  const { quiz } = rooms();
  if (!quiz) throw new Error('no round');
  // Both times are offsets from now in milliseconds, negative for the past; the playback stays as
  // it was.
  const now = syncedNow();
  const round = { ...quiz.round, startsAt: now + startsAt, endsAt: now + endsAt };
  roomsStore.setState({ quiz: { ...quiz, round } });
}

it('plays a part of a track, and tells who knew it first', async () => {
  openCabin({ displayName: 'Анна' });
  expect(startQuizRound()).toBe(DJ_ONLY);
  claimDj();
  // The type makes it a video, so it joins the queue but can't be a riddle.
  const film = new File([await makeSound(20)], 'film', { type: 'video/x-sound' });
  await enqueueRoomFile(film);
  expect(startQuizRound()).toEqual(refused('Для игры нужен хотя бы один аудиофайл в очереди.'));
  await enqueueRoomFile(await makeSound(20, 'song'));
  expect(startQuizRound()).toBe(DONE);
  const { playback, queue, quiz } = rooms();
  expect(playback).toMatchObject({ trackId: queue[1]?.id, t0: quiz?.round.startsAt });
  // A tenth of 20 s is 2000 ms; nine tenths less the 5000 ms of a round is 13,000 ms.
  expect(playback.positionMs).toBeGreaterThanOrEqual(2000);
  expect(playback.positionMs).toBeLessThanOrEqual(13_000);

  expect(buzzQuiz()).toEqual(refused('Ещё не началось.'));
  // A press may come a little after the end: 1000 ms late still counts, 1501 ms doesn't.
  setRound(-5000, -1501);
  expect(buzzQuiz()).toEqual(refused('Поздно: раунд закончился.'));
  setRound(-5000, -1000);
  expect(buzzQuiz()).toBe(DONE);
  // The press itself closes the round for this device, even before there is a result.
  expect(buzzQuiz()).toEqual(refused('Раунд уже закончился.'));
  await vi.waitFor(() => {
    expect(rooms().quiz?.result).toEqual({ winner: 'Анна', title: 'song' });
  });
  expect(rooms().playback.paused).toBe(true);
  closeQuiz();
  expect(buzzQuiz()).toEqual(refused('Раунд уже закончился.'));
});
