import { perAccount } from '../chats/account';
import { NS, type XmlElement } from '../chats/stanza';
import { OF_MOMENT } from '../common/crypto-requests';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import {
  type DecryptOptions,
  type EncryptOptions,
  isTooLongToSend,
  type MessageEncryption,
  utf8Length,
} from '../omemo/message-encryption';
import { isFromRefused } from '../omemo/refused-device';
import { Failure, type FailureCode } from '../platform/failure';
import { sessionGuard } from '../session/guard';
import { createReplayGuard } from './replay-guard';

const MAX_SEALED_BYTES = 262_144;
const MAX_PAYLOAD_LENGTH = 2 * MAX_SEALED_BYTES;
const MAX_JID_LENGTH = 3071;
/** How far the clocks of two devices may be apart. */
const MAX_CLOCK_DIFFERENCE_MS = 5 * 60_000;

/** What is sealed says besides its content who has sealed it and when, and is good only once. */
export interface Envelope {
  v: 1;
  sender: string;
  issuedAt: number;
  nonce: string;
}

interface SealingOptions extends EncryptOptions {
  /** As in `Opening`. */
  isNews?: boolean;
}

interface Opening<Opened extends Envelope> {
  /** With the encrypted element, and the names of people that encryption knows. */
  message: XmlElement;
  options?: DecryptOptions;
  /** The person behind the address that it has come from. */
  sender: BareJid;
  /** Whether it speaks of the very road on which it has come. */
  isMeant(envelope: Envelope): envelope is Opened;
  /** It tells of something that has happened, and so is good however late it comes. */
  isNews?: boolean;
  /** The archive tells it again and again, and whoever takes it in judges the device that says it. */
  mayRepeat?: boolean;
}

interface Age {
  /** News that was opened before: it says nothing about this moment, whatever time the server tells. */
  isRepeated: boolean;
}

interface Words {
  /** How the log calls what is sealed. */
  name: string;
  tooLong: FailureCode;
  notSealed: FailureCode;
  /** What may be in one. */
  maxBytes?: number;
}

/** Seals and opens for one purpose. What doesn't fit in every detail is refused. */
export function createEnvelopes(
  encryption: MessageEncryption,
  now: () => number,
  { name, tooLong, notSealed, maxBytes = MAX_SEALED_BYTES }: Words,
) {
  const replays = perAccount(() => createReplayGuard(now));
  const refused = (why: string) => new Failure(notSealed, '', `${name} ${why}`);

  function isInTime(issuedAt: number, isNews: boolean): boolean {
    const age = now() - issuedAt;
    return Math.abs(age) <= MAX_CLOCK_DIFFERENCE_MS || (isNews && issuedAt > 0 && age > 0);
  }

  return {
    /** The encrypted element alone: whatever else encryption adds is for texts. */
    async seal(
      envelope: Envelope,
      to: string,
      { isNews = false, ...options }: SealingOptions = {},
    ): Promise<XmlElement> {
      const guard = sessionGuard();
      const text = JSON.stringify(envelope);
      if (isTooLongToSend(text) || utf8Length(text) > maxBytes) throw new Failure(tooLong);
      const ofMoment = isNews ? {} : { messageId: OF_MOMENT };
      const sealed = await encryption.encryptMessage(to, text, { ...options, ...ofMoment });
      if (!guard.current()) throw new Failure('session_changed');
      const [encrypted, ...more] = sealed?.filter((one) => one.is('encrypted', NS.OMEMO)) ?? [];
      if (!encrypted || more.length > 0) throw new Failure(notSealed);
      return encrypted;
    },

    async open<Opened extends Envelope>(opening: Opening<Opened>): Promise<Opened & Age> {
      const { message, options, sender, isMeant, isNews = false, mayRepeat = false } = opening;
      const guard = sessionGuard();
      const facts = { ...options, isControl: true, isOfMoment: !isNews };
      const decrypt = (isOnce: boolean) => encryption.decryptMessage(message, { ...facts, isOnce });
      let text = await decrypt(!mayRepeat);
      const isRepeated = text === '';
      if (isRepeated && isNews) text = await decrypt(false);
      if (text === '') throw refused('replay rejected');
      if (!guard.sameAccount() || !text || utf8Length(text) > maxBytes) {
        throw refused('authentication failed');
      }
      // It opens all the same, so that the two can go on once the user trusts the device again.
      if (!mayRepeat && isFromRefused(message, sender)) throw new Failure('device_untrusted');
      const envelope = parseEnvelope(text);
      const isGood =
        envelope !== null &&
        bareJid(envelope.sender) === sender &&
        isInTime(envelope.issuedAt, isNews) &&
        isMeant(envelope);
      if (!isGood) throw refused('context does not match');
      if (!mayRepeat && !replays().accept(sender, envelope.nonce)) throw refused('replay rejected');
      return { ...envelope, isRepeated };
    },
  };
}

/** Decryption isn't even tried for a payload that no sender of ours can have made. */
export function hasBoundedPayload(encrypted: XmlElement): boolean {
  const payload = encrypted.getChildText('payload');
  return payload !== null && payload.length <= MAX_PAYLOAD_LENGTH;
}

/** A JID with or without a resource. */
export function isJid(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= MAX_JID_LENGTH &&
    /^[^\s/@]+@[^\s/@]+(?:\/\S(?:.*\S)?)?$/.test(value)
  );
}

function parseEnvelope(text: string): Envelope | null {
  let envelope: unknown;
  try {
    envelope = JSON.parse(text);
  } catch {
    return null;
  }
  return isEnvelope(envelope) ? envelope : null;
}

function isEnvelope(value: unknown): value is Envelope {
  return (
    isRecord(value) &&
    value.v === 1 &&
    isJid(value.sender) &&
    Number.isFinite(value.issuedAt) &&
    typeof value.nonce === 'string' &&
    /^[0-9a-fA-F-]{32,64}$/.test(value.nonce)
  );
}
