/*
 * Works out who is in the cabin and keeps what the user prefers for each person. The list is
 * derived from the store's own fields and the peers map, so changes to the name, microphone,
 * screen or leader go through updateRooms, which rebuilds it in the same step. Preferences and
 * volumes are brought into range before they are stored.
 */
import { ownValue } from '../common/record';
import { compareNames, cutText } from '../common/text';
import { peers } from './absent';
import { type RoomsState, roomsStore } from './store';
import type { RoomsParticipant, RoomsPersonPrefs } from './types';

/** Who hasn't been seen for longer is gone. */
const PEER_FRESH_MS = 10_000;
const LOUDEST = 200;
const LONGEST_NAME = 40;
const LONGEST_NOTE = 500;

const DEFAULT_PERSON_PREFS: RoomsPersonPrefs = {
  ...{ volume: 100, muted: false, videoOff: false },
  ...{ nickname: '', note: '' },
};

/** Changes what the list of people in the cabin tells of, and the list with it. */
export function updateRooms(patch: Partial<RoomsState>): void {
  roomsStore.setState((state) => {
    const next = { ...state, ...patch };
    // The derived fields come last and win over the patch. They are built from the patched state,
    // so a new name shows at once.
    return { ...next, ...peopleIn(next, peers.values(), Date.now()) };
  });
}

function peopleIn(state: RoomsState, seen: Iterable<RoomsParticipant>, now: number) {
  const { selfId: peerId, deviceId, displayName: name, deafened, channelId, playback } = state;
  const own = { onAir: state.mic === 'talking', screen: state.screenOn, deafened, self: true };
  // Somebody last seen exactly 10,000 ms ago still stays.
  const others = [...seen]
    .filter(({ lastSeen }) => now - lastSeen <= PEER_FRESH_MS)
    .sort((a, b) => compareNames(a.name, b.name));
  // This window stands first, ahead of the sorted others, and is always fresh.
  const participants = [{ ...{ peerId, deviceId, name }, ...own, lastSeen: now }, ...others];
  const { djId } = playback;
  // A cabin without a leader isn't one that lost its leader. The own entry is in the list, so a
  // window that leads never counts as lost.
  const isLed = djId === null || participants.some((person) => person.peerId === djId);
  return { participants, djLost: channelId !== null && !isLed };
}

/** What the user wants of somebody holds for all windows of that computer. */
function personKey(peerId: string): string {
  // Falls back on the peer id for somebody who isn't in the map or has no device id.
  return peers.get(peerId)?.deviceId || peerId;
}

export function personPrefs(peerId: string): RoomsPersonPrefs {
  return ownValue(roomsStore.getState().people, personKey(peerId)) ?? DEFAULT_PERSON_PREFS;
}

export function updatePersonPrefs(peerId: string, patch: Partial<RoomsPersonPrefs>): void {
  const changed = { ...personPrefs(peerId), ...patch };
  const { people } = roomsStore.getState();
  const prefs = {
    ...changed,
    volume: volumeOf(changed.volume),
    nickname: cutText(changed.nickname.trim(), LONGEST_NAME),
    note: cutText(changed.note, LONGEST_NOTE),
  };
  roomsStore.setState({ people: { ...people, [personKey(peerId)]: prefs } });
}

/** Whether this window receives the screen that somebody shows. */
export function setWatching(peerId: string, isOn: boolean): void {
  // Taken out first in either case, so that nobody is listed twice.
  const others = roomsStore.getState().watching.filter((id) => id !== peerId);
  roomsStore.setState({ watching: isOn ? [...others, peerId] : others });
}

export function setScreenVolume(peerId: string, volume: number): void {
  const { screenVolume } = roomsStore.getState();
  roomsStore.setState({ screenVolume: { ...screenVolume, [peerId]: volumeOf(volume) } });
}

function volumeOf(volume: number): number {
  // Whole numbers from 0 to 200: 250 becomes 200, and -5 becomes 0.
  return Math.min(LOUDEST, Math.max(0, Math.round(volume)));
}
