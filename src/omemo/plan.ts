import type { XmlElement } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';

/** What encryption tells of. */
export interface OmemoPlan {
  /** There are keys now to open messages with. */
  keysReady: Steps;
  /** Somebody who had no device has one. */
  readerAppeared: Steps;
  /** The user has compared a device, or thinks otherwise of it. */
  trustChanged: Steps;
  /** The user has taken one of their devices off the list. */
  deviceSentAway: Steps<[deviceId: number]>;
  /** A broken session with somebody was renewed, here or over there. */
  sessionRepaired: Steps<[person: BareJid]>;
  /** The sender of a room message that waited for it is known. */
  senderNamed: Steps<[message: XmlElement]>;
}

export const omemoPlan: OmemoPlan = {
  keysReady: [],
  readerAppeared: [],
  trustChanged: [],
  deviceSentAway: [],
  sessionRepaired: [],
  senderNamed: [],
};
