/*
 * Turns a one-message seed into a sealed message and back. Sealing derives the keys, encrypts,
 * serializes the header with the ciphertext and appends a shortened MAC. Opening takes two calls:
 * the first splits the bytes without needing a key, because the ratchet must see the header before
 * it can supply the seed; the second checks the MAC and then decrypts. No state is kept here.
 */
import { cbc } from '@noble/ciphers/aes.js';
import { hkdf } from '@noble/hashes/hkdf.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import { equalSecrets } from './curve';
import { SignalError } from './errors';
import type { RatchetHeader } from './ratchet';
import { type RatchetMessage, readRatchetMessage, writeRatchetMessage } from './wire';

const MAC_BYTES = 8;
const KEYS_INFO = new TextEncoder().encode('WhisperMessageKeys');

/** The identity keys of both ends; a message proves that it was written between these two. */
export interface Ends {
  sender: Uint8Array;
  receiver: Uint8Array;
}

/** A received message whose sender is still unproven. */
export interface SealedMessage {
  header: RatchetHeader;
  ciphertext: Uint8Array;
  /**
   * The bytes as they arrived, version byte included, so that the MAC is computed over them and
   * not over a fresh encoding that might differ.
   */
  authenticated: Uint8Array;
  mac: Uint8Array;
}

export function sealMessage(
  plaintext: Uint8Array,
  header: RatchetHeader,
  seed: Uint8Array,
  ends: Ends,
): Uint8Array {
  const keys = messageKeys(seed);
  const message: RatchetMessage = {
    ...header,
    ratchetKey: base64ToBytes(header.ratchetKey),
    ciphertext: cbc(keys.cipherKey, keys.iv).encrypt(plaintext),
  };
  const bytes = writeRatchetMessage(message);
  return concatBytes(bytes, macOf(bytes, keys.macKey, ends));
}

export function readSealedMessage(bytes: Uint8Array): SealedMessage {
  // Input of 8 bytes or fewer leaves nothing here, which readRatchetMessage rejects as version 0.
  const authenticated = bytes.subarray(0, -MAC_BYTES);
  const { ratchetKey, ciphertext, ...counters } = readRatchetMessage(authenticated);
  return {
    header: { ...counters, ratchetKey: bytesToBase64(ratchetKey) },
    ciphertext,
    authenticated,
    mac: bytes.subarray(-MAC_BYTES),
  };
}

export function openMessage(message: SealedMessage, seed: Uint8Array, ends: Ends): Uint8Array {
  const keys = messageKeys(seed);
  // Checked before decrypting, so altered ciphertext never reaches the cipher or its padding
  // check.
  if (!equalSecrets(macOf(message.authenticated, keys.macKey, ends), message.mac)) {
    throw new SignalError('InvalidMessage', 'Bad MAC');
  }
  return cbc(keys.cipherKey, keys.iv).decrypt(message.ciphertext);
}

function messageKeys(seed: Uint8Array) {
  // 80 bytes are 32 for the cipher, 32 for the MAC and 16 for the IV. The IV is not sent, as both
  // ends derive it; a seed must therefore serve one message only.
  const keys = hkdf(sha256, seed, new Uint8Array(32), KEYS_INFO, 80);
  return { cipherKey: keys.subarray(0, 32), macKey: keys.subarray(32, 64), iv: keys.subarray(64) };
}

function macOf(bytes: Uint8Array, macKey: Uint8Array, ends: Ends): Uint8Array {
  // The order follows the direction of the message: whoever opens it must pass the peer as sender,
  // or the MACs differ.
  return hmac(sha256, macKey, concatBytes(ends.sender, ends.receiver, bytes)).subarray(
    0,
    MAC_BYTES,
  );
}
