/*
 * Runs a guessing game over the shared playback: a random audio track starts at a random place,
 * and a press is taken while its round lasts. The round lives in `quiz` of the store, which is
 * null when there is none, and a new start replaces the one before. Pressing only records the
 * press; `result` begins as null here and is merely read afterwards.
 */
import { applyPlayback } from './apply';
import { isDj, syncedNow } from './clock';
import { startTrackState } from './playback';
import { DJ_ONLY, DONE, type RoomsResult, refusal } from './result';
import type { RoomsState } from './store';
import { newRoomsId, roomsStore } from './store';
import { inQuizWindow } from './timers';

const QUIZ_ROUND_MS = 5000;

/** What the riddle can be made of. */
export function quizTracks({ queue, available }: Pick<RoomsState, 'queue' | 'available'>) {
  return queue.filter(
    ({ id, kind, durationMs }) => kind === 'audio' && durationMs > 0 && available.includes(id),
  );
}

/** A few seconds of a track that nobody has named; the first who knows it wins. */
export function startQuizRound(): RoomsResult {
  if (!isDj()) return DJ_ONLY;
  const { playback, ...state } = roomsStore.getState();
  const tracks = quizTracks(state);
  // With no tracks the index is 0 and the track undefined, which the next check refuses.
  const track = tracks[Math.floor(Math.random() * tracks.length)];
  if (!track) return refusal('Для игры нужен хотя бы один аудиофайл в очереди.');
  const positionMs = quizStartOffset(track.durationMs, Math.random());
  // `positionMs` has to come after the spread, or the position from `startTrackState` would win.
  const started = { ...startTrackState(playback, track.id, syncedNow()), positionMs };
  // The round takes its start from the playback, so the sound and the time for pressing begin
  // together.
  const times = { startsAt: started.t0, endsAt: started.t0 + QUIZ_ROUND_MS };
  const round = { id: newRoomsId(), trackId: track.id, ...times };
  roomsStore.setState({ quiz: { round, pressed: false, presses: [], result: null } });
  applyPlayback(started);
  return DONE;
}

export function buzzQuiz(): RoomsResult {
  const { quiz, selfId: peerId, displayName: name } = roomsStore.getState();
  if (!quiz || quiz.result || quiz.pressed) return refusal('Раунд уже закончился.');
  const at = syncedNow();
  if (at < quiz.round.startsAt) return refusal('Ещё не началось.');
  if (!inQuizWindow(quiz.round, at)) return refusal('Поздно: раунд закончился.');
  // Only the DJ's own press goes straight into the list; on other devices just `pressed` is set,
  // which bars a second try.
  const presses = isDj() ? [...quiz.presses, { peerId, name, at }] : quiz.presses;
  roomsStore.setState({ quiz: { ...quiz, pressed: true, presses } });
  return DONE;
}

export function closeQuiz(): void {
  roomsStore.setState({ quiz: null });
}

/** `chance` is from 0 to 1. Neither the first tenth of a track is played nor, if possible, the last. */
export function quizStartOffset(durationMs: number, chance: number): number {
  if (durationMs <= QUIZ_ROUND_MS) return 0;
  const low = durationMs * 0.1;
  // For 20,000 ms the start lies between 2000 and 13,000, and a chance of 0.5 gives 7500. For 6000
  // ms the upper bound would be 400, below the lower one of 600, so the start is 600 whatever the
  // chance.
  const high = Math.max(low, durationMs * 0.9 - QUIZ_ROUND_MS);
  return Math.round(low + (high - low) * Math.min(1, Math.max(0, chance)));
}
