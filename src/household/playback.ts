import type { RoomsTrack, SyncedPlayback } from './types';

/** So long all have to get ready before a track begins. */
const START_DELAY_MS = 1500;
/** What is nearer than this to its place stays as it is. */
const DRIFT_HOLD_MS = 40;
/** From there on the speed no longer helps. */
const DRIFT_SEEK_MS = 250;
const DRIFT_NUDGE = 0.03;

export const INITIAL_PLAYBACK: SyncedPlayback = {
  ...{ rev: 0, djId: null, trackId: null, t0: 0, positionMs: 0, paused: true },
  delayMs: START_DELAY_MS,
};

/** How long the track plays; 0 for one that isn't queued, or whose length nobody knows. */
export function trackDuration(queue: readonly RoomsTrack[], trackId: string | null): number {
  return queue.find(({ id }) => id === trackId)?.durationMs ?? 0;
}

export function positionAt(playback: SyncedPlayback, durationMs: number, now: number): number {
  const { trackId, t0, positionMs, paused } = playback;
  if (trackId === null) return 0;
  return within(durationMs, paused ? positionMs : positionMs + Math.max(0, now - t0));
}

/** How long it is until the track begins for all. */
export function countdownAt({ trackId, t0, paused }: SyncedPlayback, now: number): number {
  return paused || trackId === null ? 0 : Math.max(0, t0 - now);
}

export function hasEnded(playback: SyncedPlayback, durationMs: number, now: number): boolean {
  const isRunning = playback.trackId !== null && !playback.paused;
  return isRunning && durationMs > 0 && positionAt(playback, durationMs, now) >= durationMs;
}

export function claimDjState(playback: SyncedPlayback, selfId: string): SyncedPlayback {
  return revisePlayback(playback, { djId: selfId });
}

export function releaseDjState(playback: SyncedPlayback, durationMs: number, now: number) {
  const positionMs = positionAt(playback, durationMs, now);
  return revisePlayback(playback, { djId: null, paused: true, positionMs });
}

export function passDjState(playback: SyncedPlayback, peerId: string): SyncedPlayback {
  return revisePlayback(playback, { djId: peerId });
}

export function startTrackState(
  playback: SyncedPlayback,
  trackId: string,
  now: number,
  delayMs = START_DELAY_MS,
): SyncedPlayback {
  const t0 = now + delayMs;
  return revisePlayback(playback, { trackId, positionMs: 0, t0, paused: false, delayMs });
}

export function pauseState(playback: SyncedPlayback, durationMs: number, now: number) {
  if (playback.paused) return playback;
  const positionMs = positionAt(playback, durationMs, now);
  return revisePlayback(playback, { paused: true, positionMs, t0: now });
}

export function resumeState(playback: SyncedPlayback, now: number, delayMs = START_DELAY_MS) {
  if (!playback.paused || playback.trackId === null) return playback;
  return revisePlayback(playback, { paused: false, t0: now + delayMs, delayMs });
}

export function seekState(
  playback: SyncedPlayback,
  targetMs: number,
  durationMs: number,
  now: number,
  delayMs = START_DELAY_MS,
): SyncedPlayback {
  if (playback.trackId === null) return playback;
  const positionMs = within(durationMs, targetMs);
  const start = playback.paused ? { t0: now } : { t0: now + delayMs, delayMs };
  return revisePlayback(playback, { positionMs, ...start });
}

export function stopState(playback: SyncedPlayback): SyncedPlayback {
  return revisePlayback(playback, { trackId: null, positionMs: 0, paused: true });
}

/** Goes on with the next track of the queue, or ends with the last one. */
export function nextTrackState(
  playback: SyncedPlayback,
  queue: readonly RoomsTrack[],
  now: number,
): SyncedPlayback {
  const place = queue.findIndex(({ id }) => id === playback.trackId);
  const next = place < 0 ? undefined : queue[place + 1];
  return next ? startTrackState(playback, next.id, now) : stopState(playback);
}

/** How a player that plays comes to its place: by itself, by its speed, or by a jump. */
export function driftCorrection(targetMs: number, positionMs: number) {
  const driftMs = positionMs - targetMs;
  const distance = Math.abs(driftMs);
  if (distance >= DRIFT_SEEK_MS) return { speed: 1, isJump: true };
  const change = distance < DRIFT_HOLD_MS ? 0 : -Math.sign(driftMs) * DRIFT_NUDGE;
  return { speed: 1 + change, isJump: false };
}

function revisePlayback(playback: SyncedPlayback, patch: Partial<SyncedPlayback>): SyncedPlayback {
  return { ...playback, ...patch, rev: playback.rev + 1 };
}

function within(durationMs: number, positionMs: number): number {
  const isKnown = Number.isFinite(durationMs) && durationMs > 0;
  return Math.min(Math.max(0, positionMs), isKnown ? durationMs : Number.POSITIVE_INFINITY);
}
