import { sharedNick } from '../../chats/device-nicks';
import { fileKindOf } from '../../chats/readable-text';
import { senderJid } from '../../chats/sender-name';
import type { ChatMessage } from '../../chats/types';
import { isNews } from '../../chats/unread';
import { bareJid, jidResource } from '../../common/jid';
import { dayKey } from '../parts/date-labels';

const FOLLOW_ON_MS = 5 * 60_000;

/** How a message stands to the one before it. */
export function relationTo(
  previous: ChatMessage | undefined,
  message: ChatMessage,
): { startsDay: boolean; isFollowOn: boolean } {
  const startsDay = !previous || dayKey(previous.ts) !== dayKey(message.ts);
  const isFollowOn =
    !startsDay &&
    !previous.retracted &&
    !message.retracted &&
    !showsNames(message) &&
    !isFile(previous) &&
    previous.mine === message.mine &&
    senderKey(previous) === senderKey(message) &&
    // Nicks change hands.
    senderJid(previous) === senderJid(message) &&
    message.ts - previous.ts < FOLLOW_ON_MS;
  return { startsDay, isFollowOn };
}

/**
 * In a room a picture can show a message of somebody else, a voice be called like them, and a quote bears
 * a name. So the sender's stands above it, and once more below.
 */
function showsNames(message: ChatMessage): boolean {
  return isFile(message) || (isOthersInRoom(message) && message.replyToId !== undefined);
}

function isFile(message: ChatMessage): boolean {
  return isOthersInRoom(message) && fileKindOf(message) !== null;
}

const isOthersInRoom = ({ mine, mucNick }: ChatMessage) => !mine && mucNick !== undefined;

/** Tells the senders of one chat apart. */
export function senderKey({ mine, mucNick, from }: ChatMessage): string {
  return mine ? 'me' : sharedNick(mucNick ?? '') || from || '?';
}

/** The message where reading goes on; none until somebody else has written. */
export function firstUnread(
  messages: readonly ChatMessage[],
  unread: number,
): ChatMessage | undefined {
  let first: ChatMessage | undefined;
  let left = unread;
  for (let at = messages.length - 1; at >= 0 && left > 0; at--) {
    const message = messages[at];
    if (!message || !isNews(message)) continue;
    first = message;
    left--;
  }
  return first;
}

/**
 * The message with this id. Ids of other clients may be as short as "1", so where two people in a
 * room used the same one, the sender decides.
 */
export function findMessage(
  messages: readonly ChatMessage[],
  id: string,
  from?: string,
): ChatMessage | undefined {
  const named = messages.filter((message) => message.id === id);
  return named.find((message) => from && isFrom(message, from)) ?? named[0];
}

function isFrom(message: ChatMessage, from: string): boolean {
  const key = senderKey(message);
  const sender = bareJid(from);
  const nick = jidResource(from);
  if (key === from || key === sender || (nick !== '' && key === nick)) return true;
  return message.mine && bareJid(message.from) === sender;
}
