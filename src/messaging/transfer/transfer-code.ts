import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';

const TRANSFER_CODE_PREFIX = 'ruredazidar-transfer:v1:';
/** Many times what a code has; the text around it may be anything. */
const MAX_CODED_LENGTH = 4096;

/** What the new device shows and the old one reads. Nobody else may see it before the transfer. */
export interface TransferCode {
  /** Of the transfer, in hexadecimal digits. */
  id: string;
  /** The new device's public key for this transfer alone. */
  k: string;
  /** The fingerprint of the new device. */
  fp: string;
  /** What the key behind that fingerprint has signed: `signedPart()`. In base64. */
  sig: string;
}

/** Whoever knows a device's fingerprint could else put a key of their own beside it. */
export function signedPart(account: BareJid, { id, k }: Pick<TransferCode, 'id' | 'k'>): string {
  return JSON.stringify([account, id, k]);
}

export function encodeTransferCode({ id, k, fp, sig }: TransferCode): string {
  const json = JSON.stringify({ id, k, fp, sig });
  return TRANSFER_CODE_PREFIX + bytesToBase64url(new TextEncoder().encode(json));
}

/** Finds a code in a text, also when it was broken into lines. Old ones have no signature. */
export function parseTransferCode(text: string): TransferCode | null {
  const start = text.indexOf(TRANSFER_CODE_PREFIX);
  if (start < 0) return null;
  const rest = text.slice(start + TRANSFER_CODE_PREFIX.length).slice(0, MAX_CODED_LENGTH);
  const [coded = ''] = rest.replace(/\s+/g, '').match(/^[\w-]*/) ?? [];
  try {
    // Words may follow that look like more of it.
    const [json = ''] = /^\{.*?\}/.exec(new TextDecoder().decode(base64urlToBytes(coded))) ?? [];
    const record: unknown = JSON.parse(json);
    if (!isRecord(record)) return null;
    const { id, k, fp, sig } = record;
    if (typeof id !== 'string' || typeof k !== 'string' || !/^[\da-f]{16,64}$/i.test(id))
      return null;
    return { id, k, fp: textOf(fp), sig: textOf(sig) };
  } catch {
    return null;
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function bytesToBase64url(bytes: Uint8Array): string {
  return bytesToBase64(bytes).replace(/\+/g, '-').replace(/\//g, '_').replace(/=+$/, '');
}

/** Fails on text that isn't base64url. A last character that stands for nothing is left out. */
export function base64urlToBytes(text: string): Uint8Array<ArrayBuffer> {
  const whole = text.length % 4 === 1 ? text.slice(0, -1) : text;
  const padding = '='.repeat(-whole.length & 3);
  return base64ToBytes(whole.replace(/-/g, '+').replace(/_/g, '/') + padding);
}
