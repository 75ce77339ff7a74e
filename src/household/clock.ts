/*
 * Tells where the current track stands, from the store and a steady clock. The leader writes t0 by
 * its own clock, so positions and countdowns are taken at syncedNow, which adds the known offset
 * in the other windows, or 0 while there is none.
 */
import { steadyNow } from '../cabins/lead/clock';
import { countdownAt, positionAt, trackDuration } from './playback';
import { roomsStore } from './store';

/** This window decides what plays. */
export function isDj(): boolean {
  const { playback, selfId } = roomsStore.getState();
  return playback.djId === selfId;
}

/** By the clock of whoever leads the player. */
export function syncedNow(): number {
  return steadyNow() + (isDj() ? 0 : (roomsStore.getState().clock?.offset ?? 0));
}

export function currentDuration(): number {
  const { queue, playback } = roomsStore.getState();
  return trackDuration(queue, playback.trackId);
}

export function playbackPositionMs(): number {
  return positionAt(roomsStore.getState().playback, currentDuration(), syncedNow());
}

export function startDelayMs(): number {
  return countdownAt(roomsStore.getState().playback, syncedNow());
}
