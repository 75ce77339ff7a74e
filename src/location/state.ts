import { create } from 'zustand';
import type { BareJid } from '../common/jid';
import type { Place } from './mercator';
import type { Movement } from './movement';

/** "here": arrived. "wait": the others should wait. */
export type GeoStatus = 'here' | 'wait' | '';

interface Sighting extends Place {
  /** How the person is called on the map. */
  readonly nick: string;
  /** Of `GEO_ICONS`. */
  readonly icon: string;
  /** In metres per second, degrees, metres and percent, as far as their device tells. */
  readonly speed?: number;
  readonly heading?: number;
  readonly accuracy?: number;
  readonly altitude?: number;
  readonly battery?: number;
}

/** Where somebody is who shares their place all the time. */
export interface PeoplePin extends Sighting {
  /** The person; in a cabin the room, "/" and the nick. */
  readonly key: string;
  readonly person: BareJid | null;
  readonly room?: BareJid;
  readonly isMine: boolean;
  readonly isSharing: boolean;
  /** When this device heard of it, by a clock that only runs on. */
  readonly at: number;
}

/** Somebody on the map that the user shares with a person or a group. */
export interface GeoPin extends Sighting, Movement {
  readonly key: string;
  readonly person: BareJid | null;
  readonly isMine: boolean;
  readonly isSharing: boolean;
  readonly status: GeoStatus;
}

/** "Связь GPS" with a person or a group: one at a time. */
export interface GeoSession {
  /** A contact or a room. */
  readonly peer: BareJid;
  readonly id: string;
  /** The map is shown; without it people see each other all the same. */
  readonly isOpen: boolean;
  readonly isSharing: boolean;
  readonly status: GeoStatus;
  readonly meet: Place | null;
  readonly pins: readonly GeoPin[];
}

/** Somebody wants to see the user on the map. */
export interface GeoAsk {
  readonly peer: BareJid;
  readonly from: BareJid;
  readonly session: string;
}

export const useGeoSession = create<{ session: GeoSession | null; ask: GeoAsk | null }>()(() => ({
  session: null,
  ask: null,
}));

export const usePeoplePins = create<{ pins: readonly PeoplePin[] }>()(() => ({ pins: [] }));

/** What the user is told of their own sharing with everybody. */
export const useGeoShare = create<{ hasFix: boolean; error: string | null }>()(() => ({
  hasFix: false,
  error: null,
}));

export const usePeopleMap = create<{ isOpen: boolean }>()(() => ({ isOpen: false }));
