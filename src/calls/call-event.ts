import { serverNow } from '../chats/server-clock';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import type { CallSession } from './types';

const TEXTS = { missed: '📞 Пропущенный звонок', 'no-answer': '📞 Не ответили' };

/** A line in the chat that only this device has, one for each call: servers may repeat themselves. */
export function noteCallEvent(
  call: Pick<CallSession, 'id' | 'peerJid'>,
  callEvent: keyof typeof TEXTS,
  ts = serverNow(),
): void {
  const { jid, addMessage } = useSession.getState();
  if (!jid) return;
  const own = bareJid(jid);
  const mine = callEvent === 'no-answer';
  const [from, to] = mine ? [own, call.peerJid] : [call.peerJid, own];
  const id = `callev-${call.id}`;
  addMessage({ id, from, to, mine, callEvent, body: TEXTS[callEvent], ts });
}
