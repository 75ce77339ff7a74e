/*
 * Drives this window's single player from the shared playback in the store. While a cabin is open,
 * a timer brings the two together four times a second, and a change of playback or an unlock does
 * so at once. Sound needs a press first: until then there is no player, and a refusal by the
 * browser asks for another press.
 */
import { unlockAudio } from '../alerts/tones';
import { currentDuration, isDj, playbackPositionMs, startDelayMs, syncedNow } from './clock';
import { updateRooms } from './people';
import { hasEnded } from './playback';
import { TrackPlayer } from './player';
import { roomsStore } from './store';
import { dueChange, volumeAt } from './timers';
import { trackMedia } from './track-media';
import type { SyncedPlayback } from './types';

const LOOK_MS = 250;

let player: TrackPlayer | null = null;
let looking: ReturnType<typeof setInterval> | undefined;

roomsStore.subscribe(({ channelId }, before) => {
  // The store reports changes of other fields too, and they must not restart the timer.
  if (channelId === before.channelId) return;
  clearInterval(looking);
  if (channelId !== null) looking = setInterval(syncPlayback, LOOK_MS);
  else player?.stop();
});

/** The one way in which the shared player changes: first for the people here, then for the ear. */
export function applyPlayback(playback: SyncedPlayback): void {
  // The stored clock is dropped only when the leader changes; a pause or a seek by the same one
  // keeps it.
  const isOtherClock = playback.djId !== roomsStore.getState().playback.djId;
  updateRooms({ playback, ...(isOtherClock && { clock: null }) });
  syncPlayback();
}

/** Lets this window play; browsers want it to begin with a press. */
export function unlockSound(): void {
  unlockAudio();
  player ??= new TrackPlayer(() =>
    roomsStore.setState({
      soundUnlocked: false,
      notice: 'Браузер не дал включить звук. Нажмите «Включить звук».',
    }),
  );
  // `muteTracks` does nothing before the player exists, so an earlier deafening is made up for
  // here.
  player.mute(roomsStore.getState().deafened);
  roomsStore.setState({ soundUnlocked: true, notice: null });
  syncPlayback();
}

export function muteTracks(isMuted: boolean): void {
  player?.mute(isMuted);
}

/** Where films play; null until sound has been allowed. */
export function cinemaVideoElement(): HTMLVideoElement | null {
  return player?.video ?? null;
}

function syncPlayback(): void {
  if (roomsStore.getState().channelId === null) return;
  // Only the leader's window makes the changes that are due; the others follow its playback.
  const due = isDj() && dueChange(roomsStore.getState(), syncedNow(), trackName);
  if (due) updateRooms(due);
  // Read again, because the change above may have replaced the track or the timer.
  const { playback, sleep, soundUnlocked } = roomsStore.getState();
  // After a refusal it waits for the press.
  if (!soundUnlocked) return;
  player?.follow({
    media: trackMedia(playback.trackId),
    start: `${playback.trackId} ${playback.t0}`,
    isStanding:
      playback.paused || startDelayMs() > 0 || hasEnded(playback, currentDuration(), syncedNow()),
    volume: volumeAt(sleep, syncedNow()),
    readPosition: playbackPositionMs,
  });
}

function trackName(trackId: string): string {
  const { queue } = roomsStore.getState();
  const track = trackMedia(trackId)?.meta ?? queue.find(({ id }) => id === trackId);
  return track?.name ?? 'трек';
}
