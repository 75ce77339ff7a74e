import { stableIdOf } from '../chats/message-ids';
import { NS, type XmlElement } from '../chats/stanza';

/** Shown in place of a message that could not be opened yet. */
export const OMEMO_UI_HINT = '🔒 Сообщение пока не открылось. Восстанавливаем защищённую связь.';

/** What clients without encryption show of our messages. */
export const FALLBACK_BODY =
  "I sent you an OMEMO encrypted message but your client doesn't seem to support that.";

const FALLBACK_SIGNS = [
  "doesn't seem to support",
  'does not support',
  'encrypted with OMEMO',
  FALLBACK_BODY.slice(0, 40),
];

export function isOmemoMessage(stanza: XmlElement): boolean {
  return encryptedElement(stanza) !== undefined;
}

/** The encrypted part of a message; some clients name its namespace only half. */
export function encryptedElement(stanza: XmlElement): XmlElement | undefined {
  return (
    stanza.getChild('encrypted', NS.OMEMO) ??
    stanza.getChildren('encrypted').find((child) => {
      const namespace = child.attrs.xmlns ?? '';
      return namespace === '' || namespace.includes('axolotl') || namespace.includes('omemo');
    })
  );
}

/** The text that a client puts beside an encrypted message for those who can't read it. */
export function omemoFallbackBody(text: string): boolean {
  return text.includes('OMEMO') && FALLBACK_SIGNS.some((sign) => text.includes(sign));
}

/** Names the journal entry of a message's decryption. */
export function omemoTraceId(stanza: XmlElement): string {
  return `omemo:${stableIdOf(stanza) || '?'}`;
}
