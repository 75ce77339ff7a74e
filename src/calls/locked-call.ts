import { chatName } from '../chats/chat-name';
import { NS, type XmlElement } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { showToast } from '../kit/toast';
import { omemoManager } from '../omemo/manager';
import { CONTROL_NS } from '../signals/kinds';
import { isFriend } from './controller';

/** A device that its owner's friends haven't compared yet can't ring, and they should know why. */
export function explainLockedCall(message: XmlElement): void {
  const person = bareJid(message.attrs.from ?? '');
  const isCall = message.getChild('control', CONTROL_NS)?.attrs.kind === 'call';
  // Of all that is said about a call, only the invitation asks for a receipt.
  if (!isCall || !message.getChild('request', NS.RECEIPTS) || !isFriend(person)) return;
  if (omemoManager.getDecryptLock(message) !== 'new_device') return;
  const text = `Вам звонили с нового устройства: ${chatName(person)}. Сверьте в чате его отпечаток, и такие звонки пойдут.`;
  showToast(text, { sticky: true, topic: 'locked-call' });
}
