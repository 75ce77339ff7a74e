import type { Steps } from '../platform/steps';
import type { ChatMessage } from './types';

/** What the stores tell of. */
export interface ChatsPlan {
  /** The user has deleted a room, which means leaving it. */
  roomLeft: Steps<[room: string]>;
  /** A chat holds no messages any more on this device. */
  chatEmptied: Steps<[chat: string]>;
  /** The user has deleted what was said in a chat until now; the archive must not bring it back. */
  pastForgotten: Steps<[chat: string]>;
  messagesForgotten: Steps<[messages: readonly ChatMessage[]]>;
  messageDeleted: Steps<[messageId: string]>;
  /** Somebody has named this own message, so it has arrived. */
  ownMessageNamed: Steps<[messageId: string]>;
  /** The addresses behind some nicks of a room are known now. */
  occupantsNamed: Steps;
}

export const chatsPlan: ChatsPlan = {
  roomLeft: [],
  chatEmptied: [],
  pastForgotten: [],
  messagesForgotten: [],
  messageDeleted: [],
  ownMessageNamed: [],
  occupantsNamed: [],
};
