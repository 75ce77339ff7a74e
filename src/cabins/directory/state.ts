import { create } from 'zustand';
import type { BareJid } from '../../common/jid';

/** A room to come home to, as its people call it. The server is told neither name nor PIN. */
export interface Cabin {
  readonly jid: BareJid;
  readonly name: string;
  /** Whom the user has asked in. */
  readonly members: readonly BareJid[];
  /** Four digits. */
  readonly pin?: string;
  /** When it was last called something else, in the server's time. */
  readonly namedAt?: number;
}

interface CabinList {
  /** In no order that means anything. */
  readonly cabins: readonly Cabin[];
  /** They have been read once for this account. */
  readonly isLoaded: boolean;
}

export const NO_CABINS: CabinList = { cabins: [], isLoaded: false };

/** The cabins of the account. */
export const useCabins = create<CabinList>()(() => NO_CABINS);

/** The cabin that the user is on the way into. */
export const useWayIn = create<{ room: BareJid | null }>()(() => ({ room: null }));
