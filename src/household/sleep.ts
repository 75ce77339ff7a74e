import { currentDuration, isDj, playbackPositionMs, startDelayMs, syncedNow } from './clock';
import { DJ_ONLY, DONE, type RoomsResult, refusal } from './result';
import { roomsStore } from './store';
import { sleepAfterMinutes, sleepAfterTrack } from './timers';

export const SLEEP_MINUTES = [15, 30, 60] as const;

/** Stops the music for all after so many minutes, or at the end of the track; null for no timer. */
export function setSleepTimer(choice: number | 'track' | null): RoomsResult {
  if (!isDj()) return DJ_ONLY;
  const now = syncedNow();
  if (choice === 'track') {
    const duration = currentDuration();
    if (duration <= 0) return refusal('Сейчас ничего не играет.');
    const remaining = duration - playbackPositionMs() + startDelayMs();
    roomsStore.setState({ sleep: sleepAfterTrack(remaining, now) });
  } else {
    roomsStore.setState({ sleep: choice === null ? null : sleepAfterMinutes(choice, now) });
  }
  return DONE;
}

/** When it stops, by this device's clock. */
export function sleepAtLocal(): number | null {
  const { sleep } = roomsStore.getState();
  return sleep && sleep.at - syncedNow() + Date.now();
}
