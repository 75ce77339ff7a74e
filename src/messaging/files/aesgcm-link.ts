import { bytesToHex, hexToBytes } from '../../common/bytes';

const SCHEME = /^aesgcm:\/\//i;
const IV_BYTES = 12;
/** Some clients seal with a longer one. */
const LONG_IV_BYTES = 16;
const KEY_BYTES = 32;

export interface FileKey {
  iv: Uint8Array<ArrayBuffer>;
  key: Uint8Array<ArrayBuffer>;
}

export interface AesgcmLink extends FileKey {
  httpsUrl: string;
  /** The other way to read the digits, for when the file doesn't open. */
  second?: FileKey;
}

export function isAesgcmUrl(text: string): boolean {
  return SCHEME.test(text.trim());
}

/** Where the file lies, and its key, which the server never sees. null without a key. */
export function parseAesgcmUrl(link: string): AesgcmLink | null {
  const text = link.trim();
  const keyAt = text.indexOf('#');
  if (!isAesgcmUrl(text) || keyAt < 0) return null;
  const digits = text.slice(keyAt + 1).replace(/[^\da-f]/gi, '');
  const first = readKey(digits, IV_BYTES);
  if (!first) return null;
  const httpsUrl = text.slice(0, keyAt).replace(SCHEME, 'https://');
  const second = readKey(digits, LONG_IV_BYTES);
  return { httpsUrl, ...first, ...(second && { second }) };
}

export function buildAesgcmUrl(getUrl: string, { iv, key }: FileKey): string {
  if (iv.length !== IV_BYTES) throw new Error('IV must be 12 bytes');
  if (key.length !== KEY_BYTES) throw new Error('Key must be 32 bytes');
  const address = getUrl
    .trim()
    .replace(/^https?:\/\//i, 'aesgcm://')
    .replace(/#.*$/s, '');
  return `${address}#${bytesToHex(iv)}${bytesToHex(key)}`;
}

function readKey(digits: string, ivBytes: number): FileKey | null {
  const length = (ivBytes + KEY_BYTES) * 2;
  if (digits.length < length) return null;
  const bytes = hexToBytes(digits.slice(0, length));
  return { iv: bytes.slice(0, ivBytes), key: bytes.slice(ivBytes) };
}
