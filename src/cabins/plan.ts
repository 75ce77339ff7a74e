import type { BareJid } from '../common/jid';
import type { Absence } from '../messaging/rooms/standing';
import type { Steps } from '../platform/steps';

/** What cabins tell of. */
export interface CabinsPlan {
  /** The user wants into a cabin that others have asked them into. */
  cabinWanted: Steps<[room: BareJid]>;
  /** The room of a cabin hasn't let this device in. */
  cabinClosed: Steps<[room: BareJid, why: Absence]>;
}

export const cabinsPlan: CabinsPlan = { cabinWanted: [], cabinClosed: [] };
