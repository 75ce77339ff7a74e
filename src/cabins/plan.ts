import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';

/** What cabins tell of. */
export interface CabinsPlan {
  /** The user wants into a cabin that others have asked them into. */
  cabinWanted: Steps<[room: BareJid]>;
}

export const cabinsPlan: CabinsPlan = { cabinWanted: [] };
