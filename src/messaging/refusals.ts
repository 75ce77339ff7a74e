import { bareJid } from '../common/jid';
import { cutText } from '../common/text';
import { appLog } from '../platform/log';
import { findContact, isRoom } from '../session/contact-list';
import type { XmlElement } from '../session/stanza';
import { useSession } from '../session/store';
import { elText } from './stanza-readers';

const MAX_REASON_LENGTH = 200;
const STANZAS_NS = 'urn:ietf:params:xml:ns:xmpp-stanzas';

/** An own message came back: whoever it was for has not got it. */
export function noteRefusal(message: XmlElement): void {
  const { from = '', id = '' } = message.attrs;
  const { contacts, findMessage, patchOwnMessage } = useSession.getState();
  // A room has no nick when it refuses. With one, it passes on what an occupant says of it.
  if (from.includes('/') && isRoom(findContact(contacts, from))) return;
  const refused = findMessage(from, id);
  if (!refused?.mine || refused.receipt === 'delivered' || refused.receipt === 'displayed') return;
  const error = message.getChild('error');
  const condition = error
    ?.getChildElements()
    .map((child) => child.getName())
    .find((name) => name !== 'text');
  const text = cutText(elText(error?.getChild('text', STANZAS_NS)), MAX_REASON_LENGTH) || condition;
  const sendError = text ? `Сообщение не принято: ${text}` : 'Сообщение не принято';
  appLog.warn('msg', 'message refused', {
    peer: bareJid(from),
    id,
    condition,
  });
  patchOwnMessage(refused.id, { receipt: 'failed', sendError });
}
