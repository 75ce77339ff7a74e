import { serverNow } from '../chats/server-clock';
import { newStanzaId } from '../chats/stanza';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';

const TEXTS = { missed: '📞 Пропущенный звонок', 'no-answer': '📞 Не ответили' };

/** A line in the chat that only this device has. */
export function noteCallEvent(
  peer: BareJid,
  callEvent: keyof typeof TEXTS,
  ts = serverNow(),
): void {
  const { jid, addMessage } = useSession.getState();
  if (!jid) return;
  const own = bareJid(jid);
  const mine = callEvent === 'no-answer';
  const [from, to] = mine ? [own, peer] : [peer, own];
  const id = newStanzaId('callev');
  addMessage({ id, from, to, mine, callEvent, body: TEXTS[callEvent], ts });
}
