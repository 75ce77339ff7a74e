import { concatBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '../common/bytes';
import type { WorkerKeyStore } from './key-store';
import { sign, verify } from './signal/xeddsa';

/** Stands before whatever is signed here, so that no signature passes for that of a pre-key. */
const PURPOSE = 'orvanta-history-transfer-code:';

/** Signs what a transfer code says with the identity key that people know this device by. */
export function signTransferCode(store: WorkerKeyStore, content: string) {
  const { pubKey, privKey } = store.getIdentityKeyPair();
  return {
    identityKeyB64: bytesToBase64(pubKey),
    signatureB64: bytesToBase64(sign(privKey, signedBytes(content))),
  };
}

/** Anything may stand in a code, also what is no signature at all. */
export function isTransferCodeSignedBy(
  identityKeyB64: string,
  content: string,
  signatureB64: string,
): boolean {
  try {
    return verify(base64ToBytes(identityKeyB64), signedBytes(content), base64ToBytes(signatureB64));
  } catch {
    return false;
  }
}

function signedBytes(content: string): Uint8Array {
  const encoder = new TextEncoder();
  return concatBytes(encoder.encode(PURPOSE), encoder.encode(content));
}
