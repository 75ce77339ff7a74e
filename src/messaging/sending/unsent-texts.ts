import { forgotten } from '../../chats/forgotten';
import type { ChatMessage } from '../../chats/types';
import { isUnconfirmed } from '../../chats/unconfirmed';
import type { BareJid } from '../../common/jid';

/**
 * Stored messages that were on their way when the program ended, and that the queue doesn't know.
 * Either the user had deleted them, and they stay so, or they have arrived, which the archive tells
 * in a moment. What it doesn't know either could not be queued.
 */
export function settleUnsent(peer: BareJid, list: readonly ChatMessage[]): readonly ChatMessage[] {
  const isUnsent = ({ id, mine, receipt }: ChatMessage) =>
    mine && receipt === 'sending' && !isUnconfirmed(id);
  if (!list.some(isUnsent)) return list;
  return list.flatMap((message) => {
    if (!isUnsent(message)) return message;
    if (forgotten().has(peer, message)) return [];
    return { ...message, receipt: 'failed', sendError: 'Не отправилось' };
  });
}
