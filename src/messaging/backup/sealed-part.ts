import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { FailureCode } from '../../platform/failure';
import { gunzip, gzip } from './gzip';

export const BACKUP_KDF = 'pbkdf2-sha256';
const BACKUP_KDF_ITERATIONS = 120_000;
const MIN_ITERATIONS = 10_000;
const MAX_ITERATIONS = 5_000_000;

/** Both are multiples of what base64 takes together. */
const PLAIN_PIECE_BYTES = 3 << 13;
const BASE64_PIECE_LENGTH = 4 << 18;

/** One encrypted value of a key file. */
export interface BackupSealedPart {
  v: 1;
  kdf: typeof BACKUP_KDF;
  iter: number;
  salt: string;
  iv: string;
  /** A base64 text, which is often too long to be held as one. */
  ct: Blob;
  gzip: boolean;
}

/** Why a part doesn't open. It crosses threads as its code. */
export class PartError extends Error {
  constructor(readonly code: FailureCode) {
    super(code);
  }
}

export async function sealPart(
  password: string,
  pieces: AsyncIterable<Uint8Array<ArrayBuffer>>,
): Promise<BackupSealedPart> {
  const salt = crypto.getRandomValues(new Uint8Array(16));
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const key = await deriveBackupKey(password, salt, BACKUP_KDF_ITERATIONS);
  const packed = await new Response(gzip(pieces)).arrayBuffer();
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, packed);
  return {
    v: 1,
    kdf: BACKUP_KDF,
    iter: BACKUP_KDF_ITERATIONS,
    salt: bytesToBase64(salt),
    iv: bytesToBase64(iv),
    ct: writeBase64(new Uint8Array(sealed)),
    gzip: true,
  };
}

/** The text that was sealed; fails as soon as there are more than `maxBytes` of it. */
export async function* openPart(
  password: string,
  part: BackupSealedPart,
  maxBytes: number,
): AsyncGenerator<Uint8Array> {
  const { iter, ct } = part;
  if (!(iter >= MIN_ITERATIONS && iter <= MAX_ITERATIONS)) throw new PartError('backup_malformed');
  if (!password.trim()) throw new PartError('backup_password_missing');
  const iv = base64ToBytes(part.iv);
  const key = await deriveBackupKey(password, base64ToBytes(part.salt), iter);
  const sealed = await readBase64(ct);
  const opened = await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, sealed).catch(() => {
    throw new PartError('backup_not_opened');
  });
  const bytes = new Uint8Array(opened);
  if (part.gzip) yield* gunzip([bytes], maxBytes);
  else yield bytes;
}

async function deriveBackupKey(
  password: string,
  salt: Uint8Array<ArrayBuffer>,
  iterations: number,
): Promise<CryptoKey> {
  const secret = new TextEncoder().encode(password.trim());
  const material = await crypto.subtle.importKey('raw', secret, 'PBKDF2', false, ['deriveKey']);
  return crypto.subtle.deriveKey(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations },
    material,
    { name: 'AES-GCM', length: 256 },
    false,
    ['encrypt', 'decrypt'],
  );
}

function writeBase64(bytes: Uint8Array): Blob {
  const encoder = new TextEncoder();
  const text = new Uint8Array(Math.ceil(bytes.length / 3) * 4);
  let length = 0;
  for (let start = 0; start < bytes.length; start += PLAIN_PIECE_BYTES) {
    const piece = bytesToBase64(bytes.subarray(start, start + PLAIN_PIECE_BYTES));
    length += encoder.encodeInto(piece, text.subarray(length)).written;
  }
  // A blob needn't stay in memory.
  return new Blob([text]);
}

async function readBase64(text: Blob): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = new Uint8Array(Math.ceil(text.size / 4) * 3);
  let length = 0;
  for (let start = 0; start < text.size; start += BASE64_PIECE_LENGTH) {
    const piece = base64ToBytes(await text.slice(start, start + BASE64_PIECE_LENGTH).text());
    bytes.set(piece, length);
    length += piece.length;
  }
  return bytes.subarray(0, length);
}
