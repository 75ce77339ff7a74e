/*
 * Keeps this window's files in memory and tells the store which tracks they belong to.
 */
import { roomsStore } from './store';
import type { RoomsTrack } from './types';

export interface TrackMedia {
  readonly meta: RoomsTrack;
  readonly url: string;
}

/** The files of this window, by their tracks. */
const files = new Map<string, TrackMedia>();

export function addTrackMedia(meta: RoomsTrack, file: File): void {
  // The map comes first, since `available` is read from its keys; an id added again replaces its
  // entry.
  files.set(meta.id, { meta, url: URL.createObjectURL(file) });
  roomsStore.setState({ available: [...files.keys()] });
}

export function trackMedia(trackId: string | null): TrackMedia | undefined {
  return trackId === null ? undefined : files.get(trackId);
}
