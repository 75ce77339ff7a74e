import type { XmlElement } from '../chats/stanza';
import type { BareJid } from '../common/jid';
import { encryptedElement } from './recognise';
import { resolveDeviceTrust } from './trust';

/** Whether a device has sealed it that the user refuses: whoever has it now may not be its owner any more. */
export function isFromRefused(message: XmlElement, author: BareJid): boolean {
  const deviceId = Number(encryptedElement(message)?.getChild('header')?.attrs.sid);
  const { level, reason } = resolveDeviceTrust(author, deviceId, { recordUnknown: false });
  // Of those that wait for a comparison nothing opens but the words of this very device.
  return level === 'untrusted' && !reason;
}
