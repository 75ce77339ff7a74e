/*
 * Keeps how this device treats the cabins: muted, pinned or with hidden names. Each change passes
 * through `updateChannelPrefs`, which alters the store first and then returns the answer of
 * `persistRooms`. A refusal therefore speaks of storage only, and the change holds nevertheless.
 */
import { withoutKey } from '../common/record';
import { persistRooms } from './absent';
import type { RoomsResult } from './result';
import { roomsStore } from './store';
import type { ChannelPrefs, RoomsChannel } from './types';

const MINUTE_MS = 60_000;

export async function updateChannelPrefs(patch: Partial<ChannelPrefs>): Promise<RoomsResult> {
  // Merges only the top level: a list or record in the patch replaces the old one whole, so
  // callers pass it complete.
  roomsStore.setState(({ channelPrefs }) => ({ channelPrefs: { ...channelPrefs, ...patch } }));
  return persistRooms('Не сохранилось на устройстве.');
}

/** For so many minutes; 0 for good, null for no longer. */
export async function muteChannel(channelId: string, minutes: number | null): Promise<RoomsResult> {
  const { muted } = roomsStore.getState().channelPrefs;
  if (minutes === null) return updateChannelPrefs({ muted: withoutKey(muted, channelId) });
  const until = minutes === 0 ? 0 : Date.now() + minutes * MINUTE_MS;
  return updateChannelPrefs({ muted: { ...muted, [channelId]: until } });
}

export async function togglePinChannel(channelId: string): Promise<RoomsResult> {
  const { pinned } = roomsStore.getState().channelPrefs;
  const others = pinned.filter((id) => id !== channelId);
  // Something was filtered out, so the cabin had been pinned.
  const isPinned = others.length < pinned.length;
  return updateChannelPrefs({ pinned: isPinned ? others : [channelId, ...pinned] });
}

export async function toggleHiddenNames(channelId: string): Promise<RoomsResult> {
  const { hiddenNames } = roomsStore.getState().channelPrefs;
  const others = hiddenNames.filter((id) => id !== channelId);
  const isHidden = others.length < hiddenNames.length;
  return updateChannelPrefs({ hiddenNames: isHidden ? others : [...hiddenNames, channelId] });
}

export function isChannelMuted({ muted }: ChannelPrefs, channelId: string, now: number): boolean {
  const until = muted[channelId];
  // A missing entry means not muted, while 0 means muted without end. A time that has passed may
  // stay stored, as it no longer counts.
  return until !== undefined && (until === 0 || until > now);
}

/** The pinned ones first, the last pinned at the top. */
export function orderChannels(channels: readonly RoomsChannel[], pinned: readonly string[]) {
  // Cabins without a pin share the place after the last pin, and the stable sort keeps their
  // order.
  const placeOf = ({ id }: RoomsChannel) => {
    const place = pinned.indexOf(id);
    return place < 0 ? pinned.length : place;
  };
  return channels.toSorted((a, b) => placeOf(a) - placeOf(b));
}
