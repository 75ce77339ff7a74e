import type { XmlElement } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';

/** What a feature keeps for the account, and another device should know too. */
export interface MovedRecord {
  read(): Promise<unknown>;
  /** Takes over what `read` has given there, or anything else: it comes from a file. */
  restore(value: unknown): Promise<void>;
}

/** What rooms tell of, and ask for. */
export interface MessagingPlan {
  /** Adds to the own presence in a room. */
  ownPresence: readonly ((room: BareJid) => XmlElement[])[];
  /** An occupant has shown up, changed or left. */
  occupantPresence: Steps<[presence: XmlElement]>;
  /** The user leaves a room. It passes nothing on after that, so whoever has to say goodbye does it now. */
  roomEnding: Steps<[room: BareJid]>;
  /** Somebody invites to a cabin, in a sealed message; also a copy of what an own device has sent. */
  sealedInvitation: Steps<[text: string, from: string, to: string, historyReplay: boolean]>;
  /** The account's devices have told how far they have read a chat. */
  readElsewhere: Steps<[chat: BareJid]>;
  /** While this device was away somebody has called, or a device was lost. */
  missedNews: Steps<[message: XmlElement]>;
  /** What else goes into a key file, by name. */
  movedRecords: Readonly<Record<string, MovedRecord>>;
}

export const messagingPlan: MessagingPlan = {
  ownPresence: [],
  occupantPresence: [],
  roomEnding: [],
  sealedInvitation: [],
  readElsewhere: [],
  missedNews: [],
  movedRecords: {},
};
