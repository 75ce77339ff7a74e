import { hasEnded, nextTrackState, pauseState, trackDuration } from './playback';
import type { RoomsState } from './store';
import type { QuizPress, QuizRound, QuizState, SleepTimer } from './types';

const MINUTE_MS = 60_000;
const SLEEP_FADE_MS = 30_000;
/** Presses may be on their way for so long. */
const QUIZ_GRACE_MS = 1500;

/** What the moment changes in the cabin whose player this window leads; null for nothing. */
export function dueChange(
  state: RoomsState,
  now: number,
  nameOf: (trackId: string) => string,
): Partial<RoomsState> | null {
  const { playback, queue, quiz, sleep } = state;
  const duration = trackDuration(queue, playback.trackId);
  const riddle = quiz?.result === null ? quiz : null;
  const isRiddlePlaying = riddle !== null && riddle.round.trackId === playback.trackId;
  const isAsleep = sleep !== null && now >= sleep.at;
  const isRoundOver = riddle !== null && now >= riddle.round.endsAt + QUIZ_GRACE_MS;
  if (isAsleep || isRoundOver) {
    const isPausing = isAsleep || isRiddlePlaying;
    return {
      ...(isPausing && { playback: pauseState(playback, duration, now) }),
      ...(isAsleep && { sleep: null, notice: 'Таймер сна: музыка остановлена у всех.' }),
      ...(isRoundOver && { quiz: { ...riddle, result: resultOf(riddle, nameOf) } }),
    };
  }
  // The riddle may be at the end of its track, and nobody has guessed it yet.
  if (isRiddlePlaying || !hasEnded(playback, duration, now)) return null;
  return { playback: nextTrackState(playback, queue, now) };
}

/** How loud the music is, from 0 to 1, so that nobody wakes up when it stops. */
export function volumeAt(sleep: SleepTimer | null, now: number): number {
  if (!sleep || sleep.fadeMs === 0) return 1;
  return Math.min(1, Math.max(0, (sleep.at - now) / sleep.fadeMs));
}

export function sleepAfterTrack(remainingMs: number, now: number): SleepTimer {
  const leftMs = Math.max(0, remainingMs);
  return { at: now + leftMs, fadeMs: Math.min(SLEEP_FADE_MS, Math.floor(leftMs / 2)) };
}

export function sleepAfterMinutes(minutes: number, now: number): SleepTimer {
  return { at: now + Math.max(1, minutes) * MINUTE_MS, fadeMs: SLEEP_FADE_MS };
}

export function inQuizWindow({ startsAt, endsAt }: QuizRound, time: number): boolean {
  return time >= startsAt && time <= endsAt + QUIZ_GRACE_MS;
}

/** The first who pressed in time. */
export function quizWinner(presses: readonly QuizPress[], round: QuizRound): QuizPress | null {
  const [first] = presses
    .filter(({ at }) => inQuizWindow(round, at))
    .sort((a, b) => a.at - b.at || (a.peerId < b.peerId ? -1 : 1));
  return first ?? null;
}

function resultOf({ presses, round }: QuizState, nameOf: (trackId: string) => string) {
  return { winner: quizWinner(presses, round)?.name ?? null, title: nameOf(round.trackId) };
}
