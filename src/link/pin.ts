import { bytesToHex, hexToBytes } from '../common/bytes';
import { randomDigits } from './desk-id';

const PIN_DIGITS = 8;
/** Every version so far has made as many. */
const ITERATIONS = 150_000;
const HEX_16 = /^[0-9a-f]{32}$/;
const HEX_32 = /^[0-9a-f]{64}$/;

/** What a computer keeps of its PIN. */
export interface PinRecord {
  readonly iterations: number;
  readonly salt: string;
  readonly hash: string;
}

/** What whoever knocks has to answer. The numbers are those of the computer's record. */
export interface LinkChallenge {
  readonly iter: number;
  readonly salt: string;
  readonly nonce: string;
}

export function isValidLinkPin(text: string): boolean {
  return /^\d{6,12}$/.test(text);
}

export function generateLinkPin(): string {
  return randomDigits(PIN_DIGITS);
}

export function newLinkNonce(): string {
  return bytesToHex(crypto.getRandomValues(new Uint8Array(16)));
}

/** The text that is stored in place of the PIN. */
export async function makePinRecord(pin: string): Promise<string> {
  const salt = newLinkNonce();
  const hash = bytesToHex(await derive(pin, ITERATIONS, salt));
  return ['pbkdf2', ITERATIONS, salt, hash].join('$');
}

export function parsePinRecord(text: string): PinRecord | null {
  const [kind, count = '', salt = '', hash = ''] = text.split('$');
  const iterations = /^\d+$/.test(count) ? Number(count) : 0;
  const isGood = kind === 'pbkdf2' && isCount(iterations) && HEX_16.test(salt) && HEX_32.test(hash);
  return isGood ? { iterations, salt, hash } : null;
}

export function isChallenge(value: Partial<Record<keyof LinkChallenge, unknown>>): boolean {
  const { iter, salt, nonce } = value;
  // Fewer rounds make it easier to find out the PIN, and only an enemy asks for them.
  const isSlow = isCount(iter) && Number(iter) >= ITERATIONS;
  return isSlow && [salt, nonce].every((text) => HEX_16.test(String(text)));
}

/** Of whoever knocks: shows that they know the PIN, without telling it. */
export async function pinProof(pin: string, challenge: LinkChallenge): Promise<string> {
  const { iter, salt, nonce } = challenge;
  return sign(await derive(pin, iter, salt), nonce);
}

/** What the right answer is. */
export function recordProof({ hash }: PinRecord, nonce: string): Promise<string> {
  return sign(hexToBytes(hash), nonce);
}

/** Takes the same time wherever the two differ. */
export function constantTimeEqual(a: string, b: string): boolean {
  let difference = a.length ^ b.length;
  for (let index = 0; index < Math.max(a.length, b.length); index++) {
    difference |= (a.charCodeAt(index) || 0) ^ (b.charCodeAt(index) || 0);
  }
  return difference === 0;
}

/** Few rounds would give the PIN away, and too many hold up whoever knocks. */
function isCount(iterations: unknown): boolean {
  return Number.isInteger(iterations) && Number(iterations) >= 10_000 && Number(iterations) <= 2e6;
}

async function derive(
  pin: string,
  iterations: number,
  salt: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const secret = new TextEncoder().encode(pin);
  const material = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveBits']);
  const algorithm = { name: 'PBKDF2', hash: 'SHA-256', salt: hexToBytes(salt), iterations };
  return new Uint8Array(await crypto.subtle.deriveBits(algorithm, material, 256));
}

async function sign(key: Uint8Array<ArrayBuffer>, nonce: string): Promise<string> {
  const algorithm = { name: 'HMAC', hash: 'SHA-256' };
  const hmac = await crypto.subtle.importKey('raw', key, algorithm, false, ['sign']);
  return bytesToHex(new Uint8Array(await crypto.subtle.sign('HMAC', hmac, hexToBytes(nonce))));
}
