import { useSyncExternalStore } from 'react';
import { formatClock } from '../../../kit/format-clock';
import { musicRoomManager } from '../../session/manager';
import { useFilm } from '../store';
import { isFilmMoving } from './film-screen';

const TICK_MS = 250;
const END_MS = 500;

/** How far the film is. Whoever asks is drawn anew four times a second. */
export function useFilmPosition(): number {
  return useSyncExternalStore(followClock, readPosition);
}

/** The seconds until the film begins or goes on for everybody; 0 when there is nothing to count. */
export function useFilmCountdown(): number {
  return useSyncExternalStore(followClock, readCountdown);
}

/** The film runs already, and this device doesn't know yet where. */
export function useIsComparing(): boolean {
  return useSyncExternalStore(followClock, () => {
    const { sync } = musicRoomManager.film ?? {};
    const isRunning = sync?.state && !sync.state.paused && !sync.state.wait;
    return Boolean(isRunning) && sync?.stateNow() === null && !isFilmMoving();
  });
}

/** It stands at its end. */
export function useIsFilmOver(): boolean {
  return useSyncExternalStore(followClock, () => {
    const durationMs = readDuration();
    return durationMs > 0 && durationMs - readPosition() < END_MS;
  });
}

/** 0 while nobody knows it. */
export function useFilmDuration(): number {
  return useFilm(readDuration);
}

export function formatFilmTime(ms: number): string {
  return formatClock(Math.round(ms / 1000));
}

function followClock(update: () => void): () => void {
  const timer = setInterval(update, TICK_MS);
  const stop = useFilm.subscribe(update);
  return () => {
    clearInterval(timer);
    stop();
  };
}

/** In whole ticks, so that two looks in a row see the same. */
function readPosition(): number {
  const positionMs = musicRoomManager.film?.sync.readPosition() ?? 0;
  return Math.floor(positionMs / TICK_MS) * TICK_MS;
}

/** Of a link only the player knows it. */
function readDuration(): number {
  const { state, file } = useFilm.getState();
  return state?.durationMs || (file?.at === 'ready' ? file.durationMs : 0);
}

function readCountdown(): number {
  const { sync } = musicRoomManager.film ?? {};
  const { state } = sync ?? {};
  const now = sync?.stateNow() ?? null;
  if (!state || now === null || state.paused || state.wait) return 0;
  return Math.max(0, Math.ceil((state.t0 - now) / 1000));
}
