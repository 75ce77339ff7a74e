import { NS, type XmlElement, xml } from '../../chats/stanza';
import { base64ToBytes, utf8ToBase64 } from '../../common/bytes';
import { isRecord } from '../../common/record';
import type { MessageEncryption } from '../message-encryption';

const DEVICE = 1;

/** Encryption that anybody can open: it shows what the layers above it check by themselves. */
export const transparentEncryption: MessageEncryption = {
  encryptMessage: async (_peer, text) => [encryptedWith(text), xml('store', { xmlns: NS.HINTS })],
  decryptMessage: async (message) => textIn(message),
};

/** What the message's sender has sealed. */
export function openEnvelope(message: XmlElement): Record<string, unknown> {
  const envelope: unknown = JSON.parse(textIn(message));
  return isRecord(envelope) ? envelope : {};
}

/** The same message with another content. */
export function sealEnvelope(message: XmlElement, envelope: Record<string, unknown>): XmlElement {
  const others = message.getChildElements().filter((child) => !child.is('encrypted', NS.OMEMO));
  return xml(message.name, message.attrs, encryptedWith(JSON.stringify(envelope)), ...others);
}

function encryptedWith(text: string): XmlElement {
  const header = xml('header', { sid: DEVICE }, xml('iv', null, 'AAAA'));
  return xml('encrypted', { xmlns: NS.OMEMO }, header, xml('payload', null, utf8ToBase64(text)));
}

function textIn(message: XmlElement): string {
  const payload = message.getChild('encrypted', NS.OMEMO)?.getChildText('payload') ?? '';
  return new TextDecoder().decode(base64ToBytes(payload));
}
