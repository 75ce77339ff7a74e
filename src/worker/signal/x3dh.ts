import { hkdf } from '@noble/hashes/hkdf.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { concatBytes } from '@noble/hashes/utils.js';
import { agree, type KeyPair } from './curve';

const INFO = new TextEncoder().encode('WhisperText');
// Keeps the input apart from anything a key agreement alone could produce.
const PREFIX = new Uint8Array(32).fill(0xff);

export interface SharedSecret {
  rootKey: Uint8Array;
  chainKey: Uint8Array;
}

/** The secret of the device that writes first, from the published keys of the other. */
export function agreeAsInitiator(
  own: { identity: KeyPair; base: KeyPair },
  peer: { identityKey: Uint8Array; signedPreKey: Uint8Array; preKey?: Uint8Array },
): SharedSecret {
  return derive([
    agree(own.identity.privKey, peer.signedPreKey),
    agree(own.base.privKey, peer.identityKey),
    agree(own.base.privKey, peer.signedPreKey),
    ...(peer.preKey ? [agree(own.base.privKey, peer.preKey)] : []),
  ]);
}

/** The same secret on the side whose published keys were used. */
export function agreeAsResponder(
  own: { identity: KeyPair; signedPreKey: KeyPair; preKey?: KeyPair },
  peer: { identityKey: Uint8Array; baseKey: Uint8Array },
): SharedSecret {
  return derive([
    agree(own.signedPreKey.privKey, peer.identityKey),
    agree(own.identity.privKey, peer.baseKey),
    agree(own.signedPreKey.privKey, peer.baseKey),
    ...(own.preKey ? [agree(own.preKey.privKey, peer.baseKey)] : []),
  ]);
}

function derive(agreements: Uint8Array[]): SharedSecret {
  const secrets = hkdf(sha256, concatBytes(PREFIX, ...agreements), new Uint8Array(32), INFO, 64);
  return { rootKey: secrets.subarray(0, 32), chainKey: secrets.subarray(32) };
}
