import { storedText } from '../platform/stored-text';
import {
  generateLinkPin,
  isValidLinkPin,
  makePinRecord,
  type PinRecord,
  parsePinRecord,
} from './pin';

const KEY = 'orvanta.link.pinHash';
/** Older versions stored the digits themselves, the newest first. */
const LEGACY_KEYS = ['orvanta.link.pin', 'orvanta.link.password', 'orvanta.link.sessions'];

/** Only its record is stored, so it is known until the program ends. */
let known = '';
let revealing: Promise<string> | null = null;

/** The digits, or "" when nobody knows them any more. */
export function getLinkPin(): string {
  return known;
}

export async function setLinkPin(pin: string): Promise<void> {
  const record = await makePinRecord(pin);
  known = pin;
  storedText.write(KEY, record);
  for (const key of LEGACY_KEYS) storedText.write(key, null);
}

export function hasLinkPin(): boolean {
  return ownPinRecord() !== null;
}

export function ownPinRecord(): PinRecord | null {
  return parsePinRecord(storedText.read(KEY) ?? '');
}

/** The same as `getLinkPin`, but a computer without a PIN gets its first one. */
export function revealLinkPin(): Promise<string> {
  // Two who ask at once must not make two of them.
  revealing ??= reveal().finally(() => {
    revealing = null;
  });
  return revealing;
}

/** Puts a record in the place of digits that an older version has stored. */
export async function migrateLegacyLinkPassword(): Promise<void> {
  const texts = LEGACY_KEYS.map((key) => storedText.read(key)?.trim() ?? '');
  const pin = texts.find(isValidLinkPin);
  if (pin && !hasLinkPin()) await setLinkPin(pin);
  for (const key of LEGACY_KEYS) storedText.write(key, null);
}

async function reveal(): Promise<string> {
  await migrateLegacyLinkPassword();
  if (!hasLinkPin()) await setLinkPin(generateLinkPin());
  return known;
}
