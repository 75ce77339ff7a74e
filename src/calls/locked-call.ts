import { chatName } from '../chats/chat-name';
import { NS, type XmlElement } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { removeToast, showToast } from '../kit/toast';
import { omemoManager } from '../omemo/manager';
import { CONTROL_NS } from '../signals/kinds';
import { isFriend } from './controller';

const TOPIC = 'locked-call';

/** What a device wanted that was kept out. */
const WISHES = new Map([
  ['call', { said: 'Вам звонили', next: 'такие звонки пойдут' }],
  ['link', { said: 'К вам хотели подключиться', next: 'это получится' }],
]);

/** A device that its owner's friends haven't compared yet can't ring, and they should know why. */
export function explainLockedCall(message: XmlElement): void {
  const person = bareJid(message.attrs.from ?? '');
  const wish = WISHES.get(message.getChild('control', CONTROL_NS)?.attrs.kind ?? '');
  // Of all that is said, only what is to ring asks for a receipt.
  if (!wish || !message.getChild('request', NS.RECEIPTS) || !isFriend(person)) return;
  if (omemoManager.getDecryptLock(message) !== 'new_device') return;
  const text = `${wish.said} с нового устройства: ${chatName(person)}. Сверьте в чате его отпечаток, и ${wish.next}.`;
  showToast(text, { sticky: true, topic: TOPIC });
}

/** The user has compared a device, so nothing asks for it any more. */
export function forgetLockedCall(): void {
  removeToast(TOPIC);
}
