import type { XmlElement } from '../chats/stanza';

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
  /** Servers let senders write such stamps in their name, and this may be one. */
  isTimeClaimed?: boolean;
  /** It can only tell of a lost device, so one that was sent away itself is heard as well. */
  isOfLostDevice?: boolean;
  /** What was opened before counts as nothing new, however long ago that was. */
  isOnce?: boolean;
  /** It was sealed beside the texts, and no text may open with its key: nobody has judged what is in it. */
  isControl?: boolean;
  /** No archive brings it again, so its key needn't be kept for long. */
  isOfMoment?: boolean;
}

/** What sealing needs of the OMEMO manager. */
export interface MessageEncryption {
  /** The children of an encrypted message, or null when nothing may be sent. */
  encryptMessage(
    peer: string,
    plaintext: string,
    options?: EncryptOptions,
  ): Promise<XmlElement[] | null>;
  decryptMessage(message: XmlElement, options?: DecryptOptions): Promise<string | null>;
}

/** Sealing makes a text a third longer, and the keys of some forty devices still fit beside it. */
const MAX_SENT_BYTES = 36_000;

/** Whether a text that can't be split is too long for one stanza. */
export function isTooLongToSend(text: string): boolean {
  return utf8Length(text) > MAX_SENT_BYTES;
}

export function utf8Length(text: string): number {
  return new TextEncoder().encode(text).length;
}
