import { drawAttention } from '../alerts/attention';
import { onIncomingMessage } from '../alerts/incoming-message';
import { findContact } from '../chats/contact-list';
import { forgotten } from '../chats/forgotten';
import { serverNow } from '../chats/server-clock';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { type BareJid, bareJid } from '../common/jid';
import { applyPendingDisplayedSync } from '../messaging/receiving/displayed-sync';
import type { CallSession } from './types';

const TEXTS = { missed: '📞 Пропущенный звонок', 'no-answer': '📞 Не ответили' };
/** Who rings again so soon stands in the same line, until the user has seen it. */
const AGAIN_MS = 10 * 60_000;

/**
 * A line in the chat that only this device has, one for each call: servers may repeat themselves.
 * `late` is the time of a call for which it didn't ring. A missed call is news like a message.
 */
export function noteCallEvent(
  call: Pick<CallSession, 'id' | 'peerJid'>,
  callEvent: keyof typeof TEXTS,
  late?: number,
): void {
  const { jid, addMessage, deleteMessageLocal } = useSession.getState();
  if (!jid) return;
  const own = bareJid(jid);
  const mine = callEvent === 'no-answer';
  const [from, to] = mine ? [own, call.peerJid] : [call.peerJid, own];
  const id = `callev-${call.id}`;
  const ts = late ?? serverNow();
  const message: ChatMessage = { id, from, to, mine, callEvent, body: TEXTS[callEvent], ts };
  if (forgotten().has(call.peerJid, message)) return;
  const before = unseenCall(call.peerJid, message);
  if (before) {
    const count = Number(/\d+$/.exec(before.body)?.[0] ?? 1) + 1;
    const again = { ...message, body: `📞 Пропущенные звонки: ${count}` };
    addMessage(again);
    // Forgotten, so that it isn't counted again when the server repeats itself. It goes last: a chat
    // with nothing unread would take its notice back.
    deleteMessageLocal(call.peerJid, before.id);
    if (late === undefined) drawAttention(call.peerJid, again);
    return;
  }
  const inserted = addMessage(message);
  if (mine) return;
  const fromArchive = late !== undefined;
  void onIncomingMessage({ peerJid: call.peerJid, message, fromArchive, inserted });
  // Once all else that was missed has been told, nothing more may come that would tell of this.
  if (fromArchive) applyPendingDisplayedSync();
}

/** The call just before this one, if the same person was missed and the user doesn't know it yet. */
function unseenCall(peer: BareJid, { id, callEvent, ts }: ChatMessage): ChatMessage | undefined {
  const { contacts, messagesWith } = useSession.getState();
  const last = messagesWith(peer).at(-1);
  const isAgain = callEvent === 'missed' && last?.callEvent === 'missed' && last.id !== id;
  return isAgain && findContact(contacts, peer)?.unread && Math.abs(ts - last.ts) < AGAIN_MS
    ? last
    : undefined;
}
