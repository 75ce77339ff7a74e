import { gcm } from '@noble/ciphers/aes.js';
import { concatBytes, randomBytes } from '@noble/ciphers/utils.js';

const KEY_BYTES = 16;
const TAG_BYTES = 16;
/** To look for the blanks instead would take minutes where somebody has put a long row of them inside. */
const WITHOUT_BLANK_ENDS = /[^ \t](?:.*[^ \t])?/s;

export interface SealedPayload {
  /** What each device gets, sealed by its session: the key, then the payload's tag. */
  keyAndTag: Uint8Array;
  iv: Uint8Array;
  payload: Uint8Array;
}

/** Seals a message's text once for all devices. */
export function sealOmemoPayload(text: string): SealedPayload {
  const key = randomBytes(KEY_BYTES);
  const iv = randomBytes(12);
  const sealed = gcm(key, iv).encrypt(new TextEncoder().encode(text));
  return {
    keyAndTag: concatBytes(key, sealed.subarray(-TAG_BYTES)),
    iv,
    payload: sealed.subarray(0, -TAG_BYTES),
  };
}

/** Fails unless the payload is exactly what was sealed. */
export function openOmemoPayload(
  keyMaterial: Uint8Array,
  iv: Uint8Array,
  payload: Uint8Array,
): string {
  if (keyMaterial.length < KEY_BYTES) {
    throw new Error(`OMEMO AES key too short: ${keyMaterial.length}`);
  }
  // Older clients leave the tag at the payload's end, and then there is none behind the key.
  const hasTag = keyMaterial.length >= KEY_BYTES + TAG_BYTES;
  const sealed = hasTag ? concatBytes(payload, keyMaterial.subarray(KEY_BYTES)) : payload;
  const opened = gcm(keyMaterial.subarray(0, KEY_BYTES), iv).decrypt(sealed);
  return WITHOUT_BLANK_ENDS.exec(new TextDecoder().decode(opened))?.[0] ?? '';
}
