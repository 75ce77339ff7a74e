import { createPrivateKey, createPublicKey } from 'node:crypto';
import {
  decodeCanonicalBase64,
  isDeviceId,
  KEY_TYPE,
  MAX_REGISTRATION_ID,
  type OmemoSnapshot,
} from '../../common/omemo-snapshot';
import { isRecord } from '../../common/record';

/** What stands in front of the 32 bytes of an X25519 private key in a PKCS #8 record. */
const PRIVATE_KEY_HEAD = Buffer.from('302e020100300506032b656e04220420', 'hex');

type StoreErrorCode =
  | 'OMEMO_STORE_INVALID'
  | 'OMEMO_STORE_RECOVERY_REQUIRED'
  | 'OMEMO_STORE_REVISION_CONFLICT'
  | 'OMEMO_STORE_IDENTITY_CHANGED';

/** A refusal; its text begins with the code, by which the client tells refusals apart. */
export class OmemoStoreError extends Error {
  constructor(code: StoreErrorCode, reason: string) {
    super(`${code}: ${reason}`);
  }
}

/** A snapshot that holds one consistent identity. */
export type ValidSnapshot = OmemoSnapshot &
  Required<Pick<OmemoSnapshot, 'identityKeyPair' | 'deviceId' | 'registrationId'>>;

/** What makes a key store the same one after any number of changes. */
export function identityOf(snapshot: ValidSnapshot): string {
  const { deviceId, registrationId, identityKeyPair } = snapshot;
  const { pubKey, privKey } = identityKeyPair;
  return JSON.stringify([deviceId, registrationId, pubKey, privKey]);
}

/** Fails unless the fields that every reader relies on are right. */
export function validateOmemoSnapshot(value: unknown): asserts value is ValidSnapshot {
  if (!isRecord(value) || !isRecord(value.identityKeyPair)) {
    throw invalid('missing identity key pair');
  }
  if (!isDeviceId(value.deviceId)) throw invalid('invalid deviceId');
  if (!isCount(value.registrationId) || value.registrationId > MAX_REGISTRATION_ID) {
    throw invalid('invalid registrationId');
  }
  if (Object.hasOwn(value, '__seq') && !isCount(value.__seq)) throw invalid('invalid revision');
  checkKeyPair(value.identityKeyPair);
}

function checkKeyPair({ pubKey, privKey }: Record<string, unknown>): void {
  let publicKey = decodeCanonicalBase64(pubKey);
  const privateKey = decodeCanonicalBase64(privKey);
  if (
    !publicKey ||
    !privateKey ||
    ![32, 33].includes(publicKey.length) ||
    privateKey.length !== 32
  ) {
    throw invalid('invalid identity key encoding');
  }
  if (publicKey.length === 33) {
    if (publicKey[0] !== KEY_TYPE) throw invalid('invalid identity public key type');
    publicKey = publicKey.subarray(1);
  }
  if (!publicKeyOf(privateKey).equals(publicKey)) throw invalid('identity key pair does not match');
}

function publicKeyOf(privateKey: Uint8Array): Buffer {
  const key = Buffer.concat([PRIVATE_KEY_HEAD, privateKey]);
  const record = createPublicKey(createPrivateKey({ key, format: 'der', type: 'pkcs8' }));
  return record.export({ format: 'der', type: 'spki' }).subarray(-32);
}

function invalid(reason: string): OmemoStoreError {
  return new OmemoStoreError('OMEMO_STORE_INVALID', reason);
}

function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
