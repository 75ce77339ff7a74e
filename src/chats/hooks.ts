import type { ChatMessage } from './types';

/**
 * What the session store asks of the layers above it. `src/app` hands the real things over at
 * start; until then nothing is queued, joined or held, and the answers say so.
 */
export interface SessionHooks {
  /** Drops the queued texts to a chat. */
  dropQueuedChat(jid: string): void;
  /** Deletes the stored messages of a chat. */
  deleteChatHistory(jid: string): void;
  /** The user has deleted what was said in a chat until now; the archive must not bring it back. */
  forgetChat(jid: string): void;
  forgetMessages(messages: readonly ChatMessage[]): void;
  /** Drops one queued text. */
  dropQueuedText(messageId: string): void;
  /** Somebody has named this own message, so it has arrived. */
  noteTextArrived(messageId: string): void;
  /** Whether the server has not yet confirmed this own text, which may have to be sent again. */
  isPendingText(messageId: string): boolean;
  leaveMuc(room: string): Promise<unknown>;
  removeBookmark(room: string): Promise<unknown>;
  /** Tries the room messages again whose sender's address was unknown. */
  retryPendingMucDecrypt(): Promise<unknown>;
  /** Reads the content of a message that asks for, or is, a message sent again. */
  readRecoveryContent(text: string): { type: 'request' | 'replacement' } | null;
}

const provided: SessionHooks = {
  dropQueuedChat: () => {},
  deleteChatHistory: () => {},
  forgetChat: () => {},
  forgetMessages: () => {},
  dropQueuedText: () => {},
  noteTextArrived: () => {},
  isPendingText: () => false,
  leaveMuc: async () => {},
  removeBookmark: async () => {},
  retryPendingMucDecrypt: async () => {},
  readRecoveryContent: () => null,
};

export const sessionHooks: Readonly<SessionHooks> = provided;

export function provideSessionHooks(hooks: Partial<SessionHooks>): void {
  Object.assign(provided, hooks);
}
