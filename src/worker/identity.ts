import { randomBytes } from '@noble/hashes/utils.js';
import { bytesToBase64 } from '../common/bytes';
import type { PublicBundle } from '../common/crypto-requests';
import { MAX_DEVICE_ID, MAX_REGISTRATION_ID } from '../common/omemo-snapshot';
import type { WorkerKeyStore } from './key-store';
import { generateKeyPair, type KeyPair, storedKeyPair } from './signal/curve';
import { sign } from './signal/xeddsa';

const PRE_KEY_COUNT = 20;
/** The signed pre-key is made once and never replaced. */
const SIGNED_PRE_KEY_ID = 1;

/** Completes the account's own keys: all of them at first, later the one-time keys used up. */
export function ensureIdentity(store: WorkerKeyStore) {
  if (!store.get('identityKeyPair')) {
    store.put('identityKeyPair', storedKeyPair(generateKeyPair()));
    store.put('registrationId', drawRegistrationId());
    store.put('deviceId', drawDeviceId());
  }
  // 0 is a registration id like any other, and peers know this device by it.
  const registrationId = store.get('registrationId') ?? drawRegistrationId();
  const deviceId = store.get('deviceId') ?? drawDeviceId();
  store.put('registrationId', registrationId);
  store.put('deviceId', deviceId);
  if (!store.get('signedPreKeyId')) createSignedPreKey(store);
  refillPreKeys(store);
  return { deviceId, registrationId };
}

export function getPublicBundle(store: WorkerKeyStore): PublicBundle {
  const { deviceId, registrationId } = ensureIdentity(store);
  const signedPreKeyId = store.get('signedPreKeyId') ?? SIGNED_PRE_KEY_ID;
  const preKeyIds = store.get('preKeyIds') ?? [];
  return {
    deviceId,
    registrationId,
    identityKeyB64: bytesToBase64(store.getIdentityKeyPair().pubKey),
    signedPreKeyId,
    signedPreKeyPubB64: publicText(store.loadSignedPreKey(signedPreKeyId)),
    signedPreKeySigB64: String(store.get(`signedPreKeySig:${signedPreKeyId}`)),
    preKeys: preKeyIds
      .slice(0, PRE_KEY_COUNT)
      .map((id) => ({ id, pubB64: publicText(store.loadPreKey(id)) })),
  };
}

function createSignedPreKey(store: WorkerKeyStore): void {
  const pair = generateKeyPair();
  const signature = sign(store.getIdentityKeyPair().privKey, pair.pubKey);
  store.storeSignedPreKey(SIGNED_PRE_KEY_ID, pair, signature);
  store.put('signedPreKeyId', SIGNED_PRE_KEY_ID);
}

/** Ids only grow: a peer may still hold the bundle in which a used one stood. */
function refillPreKeys(store: WorkerKeyStore): void {
  const listed = store.get('preKeyIds') ?? [];
  let nextId = store.get('nextPreKeyId') || Math.max(0, ...listed) + 1;
  const ids = listed.filter((id) => store.get(`prekey:${id}`) !== undefined);
  while (ids.length < PRE_KEY_COUNT) {
    store.storePreKey(nextId, generateKeyPair());
    ids.push(nextId);
    nextId++;
  }
  store.put('preKeyIds', ids);
  store.put('nextPreKeyId', nextId);
}

function publicText(pair: KeyPair | undefined): string {
  if (!pair) throw new Error('OMEMO_STORE_INVALID: a published key is missing');
  return bytesToBase64(pair.pubKey);
}

function drawRegistrationId(): number {
  return randomUint32() & MAX_REGISTRATION_ID;
}

function drawDeviceId(): number {
  // Drawn again when out of range, so that every id is equally likely.
  for (;;) {
    const id = randomUint32() >>> 1;
    if (id >= 1 && id < MAX_DEVICE_ID) return id;
  }
}

function randomUint32(): number {
  return new DataView(randomBytes(4).buffer).getUint32(0);
}
