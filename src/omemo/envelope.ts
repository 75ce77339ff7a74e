import { NS, type XmlElement, xml } from '../chats/stanza';
import { bytesToBase64 } from '../common/bytes';
import { keyText } from './published-keys';
import { FALLBACK_BODY } from './recognise';

const IV_BYTES = 12;

/** A message key, sealed for one device. */
export interface DeviceKey {
  deviceId: number;
  /** The device's owner; only messages to rooms name it. */
  jid?: string;
  isPreKey: boolean;
  body: string;
}

/** What travels: one sealed text, and its key once for every device. */
export interface Envelope {
  senderDevice: number;
  keys: readonly DeviceKey[];
  ivB64: string;
  /** "" when the message only carries keys. */
  payloadB64: string;
}

/** The children of a message that carries the envelope. */
export function writeEnvelope(envelope: Envelope): XmlElement[] {
  const keys = envelope.keys.map(keyElement);
  const iv = xml('iv', null, envelope.ivB64);
  return [
    xml(
      'encrypted',
      { xmlns: NS.OMEMO },
      xml('header', { sid: envelope.senderDevice }, keys, iv),
      xml('payload', null, envelope.payloadB64),
    ),
    xml('encryption', { xmlns: NS.EME, namespace: NS.OMEMO, name: 'OMEMO' }),
    xml('body', null, FALLBACK_BODY),
    xml('store', { xmlns: NS.HINTS }),
  ];
}

/** The children of a message that only brings a session to one device. */
export function writeKeyTransport(senderDevice: number, key: DeviceKey): XmlElement[] {
  const iv = xml('iv', null, bytesToBase64(crypto.getRandomValues(new Uint8Array(IV_BYTES))));
  const header = xml('header', { sid: senderDevice }, keyElement(key), iv);
  return [xml('encrypted', { xmlns: NS.OMEMO }, header), xml('store', { xmlns: NS.HINTS })];
}

/** null for an element that no client can have meant as a message. */
export function readEnvelope(encrypted: XmlElement): Envelope | null {
  const header = encrypted.getChild('header');
  const senderDevice = Number(header?.attrs.sid);
  const ivB64 = keyText(header?.getChild('iv'));
  if (!header || !Number.isSafeInteger(senderDevice) || senderDevice <= 0 || !ivB64) return null;
  const keys = header.getChildren('key').map((key) => ({
    deviceId: Number(key.attrs.rid),
    jid: key.attrs.jid,
    isPreKey: key.attrs.prekey === 'true' || key.attrs.prekey === '1',
    body: keyText(key),
  }));
  return { senderDevice, keys, ivB64, payloadB64: keyText(encrypted.getChild('payload')) };
}

function keyElement({ deviceId, jid, isPreKey, body }: DeviceKey): XmlElement {
  return xml('key', { rid: deviceId, jid, prekey: isPreKey ? 'true' : null }, body);
}
