import { findContact, isRoom } from '../../chats/contact-list';
import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { ownValue } from '../../common/record';
import { appLog } from '../../platform/log';
import { isWrittenHere } from './own-message';

/** Servers explain themselves in English, if at all. */
const REASONS: Readonly<Record<string, string>> = {
  forbidden: 'писать сюда вам нельзя',
  'not-allowed': 'писать сюда вам нельзя',
  'not-acceptable': 'вас нет в этом чате',
  'item-not-found': 'такого адреса нет',
  'service-unavailable': 'по этому адресу его некому передать',
  'remote-server-not-found': 'сервер собеседника не найден',
  'remote-server-timeout': 'сервер собеседника не отвечает',
  'policy-violation': 'сервер ограничил отправку',
  'resource-constraint': 'сервер перегружен',
};

/** An own message came back: whoever it was for has not got it. */
export function noteRefusal(message: XmlElement): void {
  const { from = '', id = '' } = message.attrs;
  const { contacts, findMessage, patchOwnMessage } = useSession.getState();
  // A room has no nick when it refuses. With one, it passes on what an occupant says of it.
  if (from.includes('/') && isRoom(findContact(contacts, from))) return;
  const peer = bareJid(from);
  const refused = findMessage(peer, id);
  if (!refused || refused.receipt === 'delivered' || refused.receipt === 'displayed') return;
  // The user would be asked to send it again.
  if (!isWrittenHere(refused)) return;
  const condition = message
    .getChild('error')
    ?.getChildElements()
    .map((child) => child.getName())
    .find((name) => name !== 'text');
  const reason = ownValue(REASONS, condition ?? '');
  const sendError = reason ? `Сообщение не принято: ${reason}` : 'Сообщение не принято';
  appLog.warn('msg', 'message refused', { peer, id, condition });
  patchOwnMessage(refused.id, { receipt: 'failed', sendError });
}
