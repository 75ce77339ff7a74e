import { create } from 'zustand';
import type { BareJid } from '../common/jid';
import type { Place } from './mercator';
import type { Movement } from './movement';

export const GEO_NICK_MAX = 24;

/** "here": arrived. "wait": the others should wait. */
export type GeoStatus = 'here' | 'wait' | '';

/** Where a device of somebody says that it is. */
export interface Sighting extends Place {
  readonly person: BareJid;
  /** How the person wants to be called on the map. People are found by their address, never by it. */
  readonly nick: string;
  /** Of `GEO_ICONS`. */
  readonly icon: string;
  /** When this device heard of it. */
  readonly ts: number;
  readonly isSharing: boolean;
  /** In metres per second, degrees, metres and percent, as far as their device tells. */
  readonly speed?: number;
  readonly heading?: number;
  readonly accuracy?: number;
  readonly altitude?: number;
  readonly battery?: number;
}

/** Somebody on the map that the user shares with a person or a group. */
export interface GeoPin extends Sighting, Movement {
  readonly status: GeoStatus;
}

/** Where all want to meet, and who has said so. */
export interface MeetingPlace extends Place {
  readonly by: BareJid;
}

/** "Связь GPS" with a person or a group: one at a time. */
export interface GeoSession {
  /** A contact or a room. */
  readonly peer: BareJid;
  readonly id: string;
  /** The map is shown; without it people see each other all the same. */
  readonly isOpen: boolean;
  /** The others see where the user is. */
  readonly isSharing: boolean;
  readonly status: GeoStatus;
  readonly meet: MeetingPlace | null;
  readonly pins: ReadonlyMap<BareJid, GeoPin>;
}

/** Somebody wants to see the user on the map, and be seen. */
export interface GeoAsk {
  /** Whom the map will be shared with: the person who asks, or the group. */
  readonly peer: BareJid;
  readonly from: BareJid;
  readonly id: string;
}

interface GeoLink {
  readonly session: GeoSession | null;
  readonly ask: GeoAsk | null;
}

export const useGeoLink = create<GeoLink>()(() => ({ session: null, ask: null }));

/** Who shares their place, with the user or with all their people. */
export const usePeoplePins = create<{ pins: ReadonlyMap<BareJid, Sighting> }>()(() => ({
  pins: new Map(),
}));

/** How the sharing with all people goes while it is on. */
export const useGeoShare = create<{ hasFix: boolean; error: string | null }>()(() => ({
  hasFix: false,
  error: null,
}));

export const usePeopleMap = create<{ isOpen: boolean }>()(() => ({ isOpen: false }));
