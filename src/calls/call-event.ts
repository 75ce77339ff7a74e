import { onIncomingMessage } from '../alerts/incoming-message';
import { forgotten } from '../chats/forgotten';
import { serverNow } from '../chats/server-clock';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { bareJid } from '../common/jid';
import { applyPendingDisplayedSync } from '../messaging/receiving/displayed-sync';
import type { CallSession } from './types';

const TEXTS = { missed: '📞 Пропущенный звонок', 'no-answer': '📞 Не ответили' };

/**
 * A line in the chat that only this device has, one for each call: servers may repeat themselves.
 * `late` is the time of a call for which it didn't ring. A missed call is news like a message.
 */
export function noteCallEvent(
  call: Pick<CallSession, 'id' | 'peerJid'>,
  callEvent: keyof typeof TEXTS,
  late?: number,
): void {
  const { jid, addMessage } = useSession.getState();
  if (!jid) return;
  const own = bareJid(jid);
  const mine = callEvent === 'no-answer';
  const [from, to] = mine ? [own, call.peerJid] : [call.peerJid, own];
  const id = `callev-${call.id}`;
  const ts = late ?? serverNow();
  const message: ChatMessage = { id, from, to, mine, callEvent, body: TEXTS[callEvent], ts };
  if (forgotten().has(call.peerJid, message)) return;
  const inserted = addMessage(message);
  if (mine) return;
  const fromArchive = late !== undefined;
  void onIncomingMessage({ peerJid: call.peerJid, message, fromArchive, inserted });
  // Once all else that was missed has been told, nothing more may come that would tell of this.
  if (fromArchive) applyPendingDisplayedSync();
}
