import type { XmlElement } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';

/** What rooms tell of, and ask for. */
export interface MessagingPlan {
  /** Adds to the own presence in a room. */
  ownPresence: readonly ((room: BareJid) => XmlElement[])[];
  /** An occupant has shown up, changed or left. */
  occupantPresence: Steps<[presence: XmlElement]>;
  /** The user leaves a room. It passes nothing on after that, so whoever has to say goodbye does it now. */
  roomEnding: Steps<[room: BareJid]>;
  /** A contact invites to a room of the household, in a sealed message. */
  sealedInvitation: Steps<[text: string, from: string, to: string, historyReplay: boolean]>;
  /** Somebody has said something about a call while this device was away. */
  missedCallNews: Steps<[message: XmlElement]>;
}

export const messagingPlan: MessagingPlan = {
  ownPresence: [],
  occupantPresence: [],
  roomEnding: [],
  sealedInvitation: [],
  missedCallNews: [],
};
