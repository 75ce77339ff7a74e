/*
 * Lets one window at a time lead the playback of the open cabin and fill its queue. Most commands
 * go through lead, which refuses anybody but the leader, has a pure function of the playback
 * module make the next record, and hands that to applyPlayback. Claiming goes around lead, because
 * the claimer doesn't lead yet. Adding a file takes a while, so the right to lead is checked
 * before and after the file is probed.
 */
import { readPlayable } from '../cabins/music/length';
import { cutText, oneLine } from '../common/text';
import { applyPlayback } from './apply';
import { currentDuration, isDj, syncedNow } from './clock';
import {
  claimDjState,
  passDjState,
  pauseState,
  releaseDjState,
  resumeState,
  seekState,
  startTrackState,
  stopState,
} from './playback';
import { DJ_ONLY, DONE, NOT_ACTIVE, type RoomsResult, refusal } from './result';
import { newRoomsId, roomsStore } from './store';
import { addTrackMedia } from './track-media';
import type { RoomsTrack, SyncedPlayback } from './types';

const MAX_BYTES = { audio: 40 * 1024 ** 2, video: 300 * 1024 ** 2 };
const TOO_LARGE = {
  audio: 'Файл больше 40 МБ – его не передать между окнами.',
  video: 'Видео больше 300 МБ – его не передать.',
};
const UNPLAYABLE = {
  audio: 'Этот файл не воспроизводится как аудио.',
  video: 'Этот файл не воспроизводится как видео.',
};
const LONGEST_NAME = 200;
/** Some files never say how long they are. */
const PROBE_MS = 8000;

export function claimDj(): RoomsResult {
  const { channelId, playback, djLost, selfId } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  // Claiming is open when nobody leads, when this window leads already, or when the leader is no
  // longer among the participants.
  if (playback.djId !== null && !isDj() && !djLost) return refusal('У каюты уже есть орванта.');
  applyPlayback(claimDjState(playback, selfId));
  return DONE;
}

export function releaseDj(): RoomsResult {
  return lead((playback) => releaseDjState(playback, currentDuration(), syncedNow()));
}

export function passDj(peerId: string): RoomsResult {
  const { participants } = roomsStore.getState();
  const isHere = participants.some((person) => person.peerId === peerId && !person.self);
  // Somebody who doesn't lead skips this refusal and gets DJ_ONLY from lead instead.
  if (isDj() && !isHere) return refusal('Этого участника уже нет в каюте.');
  return lead((playback) => passDjState(playback, peerId));
}

export function playTrack(trackId: string): RoomsResult {
  return lead((playback) => startTrackState(playback, trackId, syncedNow()));
}

export function togglePause(): RoomsResult {
  // With no track chosen the record is paused, and resumeState hands it back unchanged.
  return lead((playback) =>
    playback.paused
      ? resumeState(playback, syncedNow())
      : pauseState(playback, currentDuration(), syncedNow()),
  );
}

export function seekTo(positionMs: number): RoomsResult {
  return lead((playback) => seekState(playback, positionMs, currentDuration(), syncedNow()));
}

export function stopPlayback(): RoomsResult {
  return lead(stopState);
}

export function removeTrack(trackId: string): RoomsResult {
  if (!isDj()) return DJ_ONLY;
  const { playback, queue } = roomsStore.getState();
  // Stopped while the track is still queued, so that the playback doesn't name one that has left
  // the queue.
  if (playback.trackId === trackId) applyPlayback(stopState(playback));
  roomsStore.setState({ queue: queue.filter(({ id }) => id !== trackId) });
  return DONE;
}

/** Queues a file of this computer, and plays it when nothing else does. */
export async function enqueueRoomFile(file: File): Promise<RoomsResult> {
  if (!isDj()) return DJ_ONLY;
  // Whatever isn't marked as video counts as audio, a file without a type included.
  const kind = file.type.startsWith('video/') ? 'video' : 'audio';
  if (file.size > MAX_BYTES[kind]) return refusal(TOO_LARGE[kind]);
  const durationMs = await probeDuration(file);
  // Only null refuses the file. A length of 0 means unknown, and such a track is queued all the
  // same.
  if (durationMs === null) return refusal(UNPLAYABLE[kind]);
  // The cabin may have been left meanwhile.
  if (!isDj()) return DJ_ONLY;
  // Read after the wait, as the queue may have changed while the file was probed.
  const { queue, playback, selfId } = roomsStore.getState();
  const name = cutText(oneLine(file.name), LONGEST_NAME);
  const track: RoomsTrack = {
    ...{ id: newRoomsId(), name, kind },
    ...{ durationMs, size: file.size, addedBy: selfId },
  };
  addTrackMedia(track, file);
  roomsStore.setState({ queue: [...queue, track] });
  // The track has to be in the queue by now, because its length is looked up there.
  return playback.trackId === null ? playTrack(track.id) : DONE;
}

function lead(change: (playback: SyncedPlayback) => SyncedPlayback): RoomsResult {
  if (!isDj()) return DJ_ONLY;
  applyPlayback(change(roomsStore.getState().playback));
  return DONE;
}

/** 0 while nobody knows; null for a file that doesn't play here. */
async function probeDuration(file: File): Promise<number | null> {
  const patience = AbortSignal.timeout(PROBE_MS);
  try {
    // Awaited here, so that a failed read lands in the catch below.
    return (await readPlayable(file, patience)).durationMs;
  } catch (error) {
    // What is read slowly may still turn out to be no music.
    return error === patience.reason ? 0 : null;
  }
}
