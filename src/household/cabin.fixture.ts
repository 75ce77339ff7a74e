// For tests only: nobody can enter a cabin of the household otherwise.
import { makeClicks } from '../cabins/music/listeners.fixture';
import { peers } from './absent';
import { leaveRoom } from './leave';
import { updateRooms } from './people';
import { type RoomsState, roomsStore } from './store';
import type { RoomsParticipant } from './types';

/** The user comes into it anew. */
export function openCabin(
  patch: Partial<RoomsState> = {},
  others: readonly RoomsParticipant[] = [],
): void {
  leaveRoom();
  for (const person of others) peers.set(person.peerId, person);
  updateRooms({ active: true, channelId: 'music', ...patch });
}

/** Somebody else, seen just now. */
export function makePerson(peerId: string, patch: Partial<RoomsParticipant> = {}) {
  const quiet = { onAir: false, screen: false, deafened: false, self: false };
  return {
    peerId,
    deviceId: `${peerId}'s`,
    name: peerId,
    ...quiet,
    lastSeen: Date.now(),
    ...patch,
  };
}

/** A sound that clicks twice a second. */
export async function makeSound(seconds: number, name = `${seconds} s.wav`): Promise<File> {
  const sound = await fetch(makeClicks(seconds).url);
  return new File([await sound.blob()], name, { type: 'audio/wav' });
}

export const rooms = () => roomsStore.getState();
