/*
 * Seals the catalog text with AES-GCM under a key kept in this device's storage, one per account.
 * Sealing makes the key when there is none; opening never does, and answers null instead.
 */
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import type { BareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { storedText } from '../../platform/stored-text';

const KEY = 'orvanta.room.catalogKey.v2:';
const KEY_BYTES = 32;
const IV_BYTES = 12;

/** Whether this device could ever have sealed something for the account. */
export function hasCatalogKey(account: BareJid): boolean {
  return readKey(account) !== null;
}

/** The text in base64, for nobody but this device. */
export async function sealCatalog(account: BareJid, text: string): Promise<string> {
  // A stored key of the wrong length counts as none and is replaced here; blobs sealed with an
  // earlier key then open as null.
  const key = await importKey(readKey(account) ?? makeKey(account));
  // AES-GCM must not see the same IV twice under one key, so each call draws a new one.
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES));
  const sealed = await crypto.subtle.encrypt(
    algorithm(account, iv),
    key,
    new TextEncoder().encode(text),
  );
  // The IV stands in front, where opening cuts it off again: 100 bytes of text give 12 + 100 + 16
  // for the tag, 128 in all.
  return bytesToBase64(new Uint8Array([...iv, ...new Uint8Array(sealed)]));
}

/** null for what was sealed with another key, or is damaged. */
export async function openCatalog(account: BareJid, blob: string): Promise<string | null> {
  const key = readKey(account);
  if (!key) return null;
  try {
    const bytes = base64ToBytes(blob);
    const from = algorithm(account, bytes.subarray(0, IV_BYTES));
    const text = await crypto.subtle.decrypt(from, await importKey(key), bytes.subarray(IV_BYTES));
    return new TextDecoder().decode(text);
  } catch {
    return null;
  }
}

function algorithm(account: BareJid, iv: Uint8Array<ArrayBuffer>): AesGcmParams {
  // Binds the blob to its account: opened for another one, it fails even with the same key.
  const additionalData = new TextEncoder().encode(`orvanta.room.catalog.v2:${account}`);
  return { name: 'AES-GCM', iv, additionalData };
}

function readKey(account: BareJid): Uint8Array<ArrayBuffer> | null {
  try {
    const key = base64ToBytes(storedText.read(KEY + account) ?? '');
    return key.length === KEY_BYTES ? key : null;
  } catch {
    return null;
  }
}

/** Nothing is sealed with a key that the next start wouldn't find. */
function makeKey(account: BareJid): Uint8Array<ArrayBuffer> {
  const key = crypto.getRandomValues(new Uint8Array(KEY_BYTES));
  if (!storedText.write(KEY + account, bytesToBase64(key))) {
    throw new Failure('cabins_without_key');
  }
  return key;
}

function importKey(key: Uint8Array<ArrayBuffer>): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['encrypt', 'decrypt']);
}
