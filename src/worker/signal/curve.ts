import { x25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE } from '@noble/curves/utils.js';
import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import { KEY_TYPE, type StoredKeyPair } from '../../common/omemo-snapshot';

const FIELD_ORDER = 2n ** 255n - 19n;

/** A Curve25519 key pair; public keys travel and are signed with their type byte in front. */
export interface KeyPair {
  pubKey: Uint8Array;
  privKey: Uint8Array;
}

export function generateKeyPair(): KeyPair {
  const privKey = x25519.utils.randomSecretKey();
  // Other programs that read a key store expect the scalar as it is used.
  privKey[0] = Number(privKey[0]) & 248;
  privKey[31] = (Number(privKey[31]) & 127) | 64;
  return { pubKey: typedPublicKey(x25519.getPublicKey(privKey)), privKey };
}

/** Fails for public keys that would give everybody the same secret. */
export function agree(privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
  return x25519.getSharedSecret(privateKey, publicKeyCore(publicKey));
}

/** A key has one spelling only: in another one, an old first message would pass for a new one. */
export function isPublicKey(key: Uint8Array): boolean {
  const hasForm = key.length === 32 || (key.length === 33 && key[0] === KEY_TYPE);
  return hasForm && bytesToNumberLE(publicKeyCore(key)) < FIELD_ORDER;
}

/** The 33-byte form of a public key; anything but a bare 32-byte key stays as it is. */
export function typedPublicKey(key: Uint8Array): Uint8Array {
  if (key.length !== 32) return key;
  const typed = new Uint8Array(33);
  typed[0] = KEY_TYPE;
  typed.set(key, 1);
  return typed;
}

export function publicKeyCore(key: Uint8Array): Uint8Array {
  return key.subarray(-32);
}

/** Takes the same time wherever the first difference stands. */
export function equalSecrets(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false;
  let difference = 0;
  for (let index = 0; index < a.length; index++) {
    difference |= Number(a[index]) ^ Number(b[index]);
  }
  return difference === 0;
}

export function storedKeyPair(pair: KeyPair): StoredKeyPair {
  return { pubKey: bytesToBase64(pair.pubKey), privKey: bytesToBase64(pair.privKey) };
}

export function readKeyPair(stored: StoredKeyPair): KeyPair {
  return { pubKey: base64ToBytes(stored.pubKey), privKey: base64ToBytes(stored.privKey) };
}
