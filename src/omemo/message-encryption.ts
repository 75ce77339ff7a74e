import { NS, type XmlElement } from '../chats/stanza';

export interface EncryptOptions {
  /** Who has to be able to read the message of a room; only rooms have them. */
  members?: readonly string[];
  /** The stable id under which the message will travel. */
  messageId?: string;
}

export interface DecryptOptions {
  /** A page of a chat's past: it must not disturb the session in use. */
  historyReplay?: boolean;
  /** When an archived message was sent, in milliseconds. */
  stamp?: number;
}

/** What sealing needs of the OMEMO manager. */
export interface MessageEncryption {
  /** null while this device has no keys. */
  getDeviceId(): number | null;
  /** The children of an encrypted message, or null when nothing may be sent. */
  encryptMessage(
    peer: string,
    plaintext: string,
    options?: EncryptOptions,
  ): Promise<XmlElement[] | null>;
  decryptMessage(message: XmlElement, options?: DecryptOptions): Promise<string | null>;
}

const MAX_SEALED_BYTES = 262_144;
/** Sealing makes a text a third longer, and the keys of some forty devices still fit beside it. */
const MAX_SENT_BYTES = 36_000;
const MAX_PAYLOAD_LENGTH = 2 * MAX_SEALED_BYTES;
/** How far the clocks of two devices may be apart. */
const MAX_CLOCK_DIFFERENCE_MS = 5 * 60_000;

export function isTooLarge(text: string): boolean {
  return utf8Length(text) > MAX_SEALED_BYTES;
}

/** Whether a text that can't be split is too long for one stanza. */
export function isTooLongToSend(text: string): boolean {
  return utf8Length(text) > MAX_SENT_BYTES;
}

/** The one encrypted element; whatever else encryption adds is for chat messages. */
export function onlyEncrypted(elements: readonly XmlElement[] | null): XmlElement | null {
  const encrypted = elements?.filter((element) => element.is('encrypted', NS.OMEMO)) ?? [];
  return encrypted.length === 1 ? (encrypted[0] ?? null) : null;
}

/** Decryption isn't even tried for a payload that no sender of ours can have made. */
export function hasBoundedPayload(encrypted: XmlElement): boolean {
  const payload = encrypted.getChildText('payload');
  return payload !== null && payload.length <= MAX_PAYLOAD_LENGTH;
}

export function isNonce(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-fA-F-]{32,64}$/.test(value);
}

export function isFresh(issuedAt: unknown, now: number): boolean {
  return Number.isFinite(issuedAt) && Math.abs(now - Number(issuedAt)) <= MAX_CLOCK_DIFFERENCE_MS;
}

/** A JID with or without a resource. */
export function isJid(value: unknown, maxLength: number): value is string {
  return (
    typeof value === 'string' &&
    value.length <= maxLength &&
    /^[^\s/@]+@[^\s/@]+(?:\/\S+)?$/.test(value)
  );
}

function utf8Length(text: string): number {
  return new TextEncoder().encode(text).length;
}
