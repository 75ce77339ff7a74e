import type { BareJid } from '../common/jid';
import type { Steps } from '../platform/steps';

/** What the stores tell of. */
export interface ChatsPlan {
  /** The user has deleted a room, which means leaving it. */
  roomLeft: Steps<[room: BareJid]>;
  /** A chat holds no messages any more on this device. */
  chatEmptied: Steps<[chat: BareJid]>;
  messageDeleted: Steps<[messageId: string]>;
  /** This device shows a file no more that a message of the chat had. */
  fileDeleted: Steps<[chat: BareJid, link: string]>;
  /** Somebody has named this own message, so it has arrived. */
  ownMessageNamed: Steps<[messageId: string]>;
  /** The addresses behind some nicks of a room are known now. */
  occupantsNamed: Steps;
}

export const chatsPlan: ChatsPlan = {
  roomLeft: [],
  chatEmptied: [],
  messageDeleted: [],
  fileDeleted: [],
  ownMessageNamed: [],
  occupantsNamed: [],
};
