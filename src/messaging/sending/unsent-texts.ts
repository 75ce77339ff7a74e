import { serverNow } from '../../chats/server-clock';
import type { ChatMessage } from '../../chats/types';
import { readForgotten } from '../archive/forgotten';
import { isPendingText, queueMessage } from './outbox';
import { writtenAs } from './own-message';

/** Nobody expects a text to leave by itself after so long. */
const RESEND_LIMIT_MS = 24 * 60 * 60_000;

/**
 * Own texts that were on their way when the program ended. The queue holds them, except after a
 * crash that took its last changes along. Then they are queued again; receivers merge by id. Those
 * that the user had deleted are gone from the queue as well, and stay deleted.
 */
export function settleUnsent(peer: string, list: readonly ChatMessage[]): readonly ChatMessage[] {
  if (!list.some(isUnsent)) return list;
  const forgotten = readForgotten();
  return list.flatMap((message) => {
    if (!isUnsent(message)) return message;
    if (forgotten.has(peer, message)) return [];
    if (serverNow() - message.ts > RESEND_LIMIT_MS) {
      return { ...message, receipt: 'failed', sendError: 'Не отправилось' };
    }
    queueMessage(writtenAs(message));
    return message;
  });
}

/** Files have a name, and a queue of their own. */
function isUnsent({ id, mine, receipt, fileName }: ChatMessage): boolean {
  return mine && receipt === 'sending' && !fileName && !isPendingText(id);
}
