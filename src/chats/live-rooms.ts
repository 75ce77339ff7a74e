import { create } from 'zustand';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { withFields } from '../common/record';

/**
 * Who is in a room at this moment. These facts change several times a second while people talk, so
 * each has a value of its own, and whoever reads one hears nothing of the others.
 */
export interface LiveRoom {
  /** The account has entered with this connection. */
  isJoined: boolean;
  /**
   * Those present, by nick, with the address behind it where the room tells that. One person has
   * several nicks when their devices have names of their own.
   */
  occupants: ReadonlyMap<string, BareJid | null>;
  /** What people have chosen for their nicks, also those who have left. */
  colors: ReadonlyMap<string, string>;
  /** Those in the room's group call, by nick. */
  callers: ReadonlyMap<string, 'preparing' | 'joined'>;
}

interface Live {
  rooms: ReadonlyMap<BareJid, LiveRoom>;
  /** Full JIDs of the people who are online, the preferred device first. */
  devices: ReadonlyMap<BareJid, readonly string[]>;
}

/** What a room's facts are while nobody is there. */
export const NOBODY_THERE: Pick<LiveRoom, 'occupants' | 'callers'> = {
  occupants: new Map(),
  callers: new Map(),
};
const UNKNOWN_ROOM: LiveRoom = { ...NOBODY_THERE, isJoined: false, colors: new Map() };
const NOTHING: Live = { rooms: new Map(), devices: new Map() };
const NO_DEVICES: readonly string[] = [];

/** What is only true right now: nothing of it is stored, and the session's actions change it. */
export const useLive = create<Live>()(() => NOTHING);

export function liveRoom(room: BareJid): LiveRoom {
  return useLive.getState().rooms.get(room) ?? UNKNOWN_ROOM;
}

/** Draws anew only when the picked value is another one. */
export function useLiveRoom<T>(room: BareJid, pick: (live: LiveRoom) => T): T {
  return useLive(() => pick(liveRoom(room)));
}

/** Whether the address is that of somebody in a room. */
export function isOccupant(address: string): boolean {
  return liveRoom(bareJid(address)).occupants.has(jidResource(address));
}

export function isInRoom(room: BareJid): boolean {
  return liveRoom(room).isJoined;
}

/** How many devices are in the room's call: as many rows as its window has, and as its limit counts. */
export function countCallers({ callers }: LiveRoom): number {
  return callers.size;
}

/** The full JIDs under which somebody is online, the preferred one first. */
export function devicesOf(person: BareJid): readonly string[] {
  return useLive.getState().devices.get(person) ?? NO_DEVICES;
}

export function changeLiveRoom(room: BareJid, change: (live: LiveRoom) => Partial<LiveRoom>): void {
  const live = liveRoom(room);
  const changed = withFields(live, change(live));
  if (changed !== live) setLive({ rooms: withEntry(useLive.getState().rooms, room, changed) });
}

/** The person or room is on the chat list no more. */
export function forgetLiveChat(jid: BareJid): void {
  const { rooms, devices } = useLive.getState();
  setLive({ rooms: withoutEntry(rooms, jid), devices: withoutEntry(devices, jid) });
}

/** The line is gone, and with it whoever was in a room. */
export function emptyLiveRooms(): void {
  for (const room of useLive.getState().rooms.keys()) {
    changeLiveRoom(room, () => ({ ...NOBODY_THERE, isJoined: false }));
  }
}

export function setDevices(person: BareJid, online: readonly string[]): void {
  const { devices } = useLive.getState();
  setLive({
    devices: online.length > 0 ? withEntry(devices, person, online) : withoutEntry(devices, person),
  });
}

export function forgetDevices(): void {
  setLive({ devices: NOTHING.devices });
}

export function forgetLive(): void {
  setLive(NOTHING);
}

/** Whoever listens hears only of changes. */
function setLive(fields: Partial<Live>): void {
  useLive.setState((live) => withFields(live, fields));
}

/** The map with the entry, or the map itself when it has that already. */
export function withEntry<K, V>(map: ReadonlyMap<K, V>, key: K, value: V): ReadonlyMap<K, V> {
  return map.has(key) && map.get(key) === value ? map : new Map(map).set(key, value);
}

export function withoutEntry<K, V>(map: ReadonlyMap<K, V>, key: K): ReadonlyMap<K, V> {
  if (!map.has(key)) return map;
  const others = new Map(map);
  others.delete(key);
  return others;
}
