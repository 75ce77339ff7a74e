import type { GcmKeys } from '../files/gcm';
import { base64urlToBytes, bytesToBase64url } from './transfer-code';

const ECDH = { name: 'ECDH', namedCurve: 'P-256' };
/** Both devices use the same. */
const KEY_PURPOSE = 'orvanta-history-transfer-key';

/** For one transfer only; the private key never leaves the browser's own store of keys. */
export function newEcdhKeyPair(): Promise<CryptoKeyPair> {
  return crypto.subtle.generateKey(ECDH, false, ['deriveBits']);
}

export async function exportPublicKeyB64url(key: CryptoKey): Promise<string> {
  return bytesToBase64url(new Uint8Array(await crypto.subtle.exportKey('raw', key)));
}

/** Fails on what is no point of the curve. */
export async function importPublicKeyB64url(text: string): Promise<CryptoKey> {
  return crypto.subtle.importKey('raw', base64urlToBytes(text), ECDH, true, []);
}

/** The key that only the two devices know, for the archive. */
export async function deriveTransferKey(
  privateKey: CryptoKey,
  peerKey: CryptoKey,
  sessionId: string,
): Promise<GcmKeys> {
  const secret = await crypto.subtle.deriveBits({ name: 'ECDH', public: peerKey }, privateKey, 256);
  const material = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey']);
  const encoder = new TextEncoder();
  const derivation = {
    name: 'HKDF',
    hash: 'SHA-256',
    salt: encoder.encode(sessionId),
    info: encoder.encode(KEY_PURPOSE),
  };
  const derive = (name: string) =>
    crypto.subtle.deriveKey(derivation, material, { name, length: 256 }, false, ['encrypt']);
  const [counterKey, hashKey] = await Promise.all([derive('AES-CTR'), derive('AES-GCM')]);
  return { counterKey, hashKey };
}
