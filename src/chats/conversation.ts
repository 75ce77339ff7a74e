import { type BareJid, bareJid, jidLocal } from '../common/jid';
import type { ChatMessage, MessageMap } from './types';

const CABIN_ROOM_PREFIX = 'music-';

/** By this name the server knows every cabin. What they are called stays between their people. */
export const NEUTRAL_CABIN_NAME = 'Каюта';

/** Names the conversation of two JIDs, whichever of them is given first. */
export function conversationKey(a: string, b: string): string {
  const first = bareJid(a);
  const second = bareJid(b);
  return first <= second ? `${first}|${second}` : `${second}|${first}`;
}

/** The other side of a conversation of this account. An address may hold the sign between the two. */
export function peerIn(chatKey: string, account: string): BareJid {
  const isFirst = chatKey.startsWith(`${account}|`);
  return bareJid(
    isFirst ? chatKey.slice(account.length + 1) : chatKey.slice(0, -account.length - 1),
  );
}

/** The chat in which a message stands. */
export function chatOfMessage(message: ChatMessage): BareJid {
  return bareJid(message.mine ? message.to : message.from);
}

/** Cabins are rooms too, but live only in the rooms screen. */
export function isCabinJid(jid: string): boolean {
  return jidLocal(jid).startsWith(CABIN_ROOM_PREFIX);
}

/** Names a message within its conversation; a second copy of the message has the same key. */
export function messageKey(message: ChatMessage): string {
  const sender = message.mine ? 'me' : message.mucNick || message.from || '?';
  return `${sender} ${message.id}`;
}

/** The element id of the message's line in the conversation view. */
export function messageDomId(message: ChatMessage): string {
  return `msg-${messageKey(message).replace(/[^A-Za-z0-9_-]+/g, '_')}`;
}

/** The order of every message list: oldest first, the same on every device. */
export function compareMessages(a: ChatMessage, b: ChatMessage): number {
  const byTime = finiteTime(a) - finiteTime(b);
  if (byTime !== 0) return byTime;
  const keyA = messageKey(a);
  const keyB = messageKey(b);
  return keyA < keyB ? -1 : keyA > keyB ? 1 : 0;
}

function finiteTime(message: ChatMessage): number {
  return Number.isFinite(message.ts) ? message.ts : 0;
}

const NO_MESSAGES: readonly ChatMessage[] = [];

/** The loaded messages of a chat in the order of time, as the session store holds them. */
export function messagesIn(
  { jid, messages }: { jid: string | null; messages: MessageMap },
  peer: string,
): readonly ChatMessage[] {
  return (jid && messages[conversationKey(jid, peer)]) || NO_MESSAGES;
}
