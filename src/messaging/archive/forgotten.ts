import { findContact } from '../../chats/contact-list';
import { messageIds } from '../../chats/message-ids';
import { noReturnBoundary } from '../../chats/no-return';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { isRecord, ownValue } from '../../common/record';
import { readStoredJson, storedText } from '../../platform/stored-text';

const FORGOTTEN_MAX = 2000;
const NEWEST_MESSAGES = 60;

/** What an account's user has deleted from this device only. The server's archive still has it. */
interface Forgotten {
  /** By chat: everything up to this time. */
  chats: Record<string, number>;
  /** Ids of single messages, the oldest first. */
  ids: string[];
}

/** The user has deleted a chat, or all that was said in it until now. */
export function forgetChat(peer: string): void {
  const { contacts, messagesWith } = useSession.getState();
  const list = messagesWith(peer);
  const { at: upTo } = noReturnBoundary(list, findContact(contacts, peer)?.lastTs);
  change(({ chats, ids }) => ({ ids, chats: { ...chats, [bareJid(peer)]: upTo } }));
  // The archive may give them a slightly later time.
  const newest = list.length - NEWEST_MESSAGES;
  forgetMessages(list.filter(({ ts }, at) => ts > upTo || at >= newest));
}

export function forgetMessages(messages: readonly ChatMessage[]): void {
  const gone = messages.flatMap(messageIds);
  change(({ chats, ids }) => ({ chats, ids: [...ids, ...gone].slice(-FORGOTTEN_MAX) }));
}

/** Tells which messages of an archive were deleted here. */
export function readForgotten() {
  const { chats, ids } = read();
  const forgotten = new Set(ids);
  /** Everything in the chat until then. */
  const upTo = (peer: string) => ownValue(chats, bareJid(peer)) ?? 0;
  return {
    upTo,
    has: (peer: string, message: ChatMessage) =>
      message.ts <= upTo(peer) || messageIds(message).some((id) => forgotten.has(id)),
  };
}

function change(edit: (known: Forgotten) => Forgotten): void {
  storedText.write(storageKey(), JSON.stringify(edit(read())));
}

function read(): Forgotten {
  const stored = readStoredJson(storedText, storageKey());
  const { chats, ids } = isRecord(stored) ? stored : {};
  return {
    chats: isRecord(chats) ? (chats as Record<string, number>) : {},
    ids: Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [],
  };
}

function storageKey(): string {
  return `orvanta.forgotten.v1:${bareJid(useSession.getState().jid ?? '')}`;
}
