import { base64ToBytes, bytesToBase64 } from './bytes';
import { isRecord } from './record';

/** Both keys in standard base64; a public key may carry the type byte 5 in front. */
export interface StoredKeyPair {
  pubKey: string;
  privKey: string;
}

/** A one-time key that has opened a session, and the peers' base keys that it did so for. */
export interface UsedPreKey {
  id: number;
  pair: StoredKeyPair;
  baseKeys: string[];
  /** When it opened the first session, in milliseconds. */
  usedAt?: number;
}

/**
 * One account's whole OMEMO key store as one flat record: written by the crypto worker, stamped
 * with `__seq` by the client, kept by the host. Beside the fields named here it holds
 * "signedPreKey:<id>", "signedPreKeySig:<id>", "prekey:<id>", "session:<jid>.<device>",
 * "pastSession:<jid>.<device>" and "identity:<jid>.<device>". It comes back from disks and other
 * processes, so nothing in it may be relied on unchecked.
 */
export interface OmemoSnapshot {
  identityKeyPair?: StoredKeyPair;
  registrationId?: number;
  deviceId?: number;
  signedPreKeyId?: number;
  preKeyIds?: number[];
  nextPreKeyId?: number;
  /** The latest, oldest first. */
  usedPreKeys?: UsedPreKey[];
  /** Payload keys by cache address. */
  keycache?: Record<string, string>;
  /** The stable ids of the messages that these keys belong to, by cache address. */
  keycacheIds?: Record<string, string>;
  /** The cache addresses, oldest first. */
  keycacheOrder?: string[];
  /** Most payload keys are stored apart from this record; those in it have come since. */
  hasKeysApart?: boolean;
  /** When the keys came out of a backup, in milliseconds: its sessions are the past ones. */
  restoredAt?: number;
  /** The revision, raised on every write. */
  __seq?: number;
  [key: string]: unknown;
}

export const MAX_DEVICE_ID = 2_147_483_647;
export const MAX_REGISTRATION_ID = 16_383;

/** The type byte in front of a 33-byte Curve25519 public key. */
export const KEY_TYPE = 5;

export function isDeviceId(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= MAX_DEVICE_ID;
}

/** The bytes of a text that is base64 in its one canonical spelling, else null. */
export function decodeCanonicalBase64(text: unknown): Uint8Array<ArrayBuffer> | null {
  if (typeof text !== 'string') return null;
  try {
    const bytes = base64ToBytes(text);
    return bytesToBase64(bytes) === text ? bytes : null;
  } catch {
    return null;
  }
}

/** A key store without a readable identity key pair is damaged, never empty. */
export function snapshotHasIdentity(snapshot: unknown): snapshot is OmemoSnapshot {
  if (!isRecord(snapshot) || !isRecord(snapshot.identityKeyPair)) return false;
  const publicKey = decodeCanonicalBase64(snapshot.identityKeyPair.pubKey);
  const privateKey = decodeCanonicalBase64(snapshot.identityKeyPair.privKey);
  if (!publicKey || privateKey?.length !== 32) return false;
  return publicKey.length === 32 || (publicKey.length === 33 && publicKey[0] === KEY_TYPE);
}

export function hasIdentityAndDevice(snapshot: unknown): snapshot is OmemoSnapshot {
  return snapshotHasIdentity(snapshot) && isDeviceId(snapshot.deviceId);
}

/** Whether two valid snapshots are copies of one key store. */
export function sameIdentity(a: OmemoSnapshot, b: OmemoSnapshot): boolean {
  const bothHaveDevices = typeof a.deviceId === 'number' && typeof b.deviceId === 'number';
  return (
    a.identityKeyPair?.pubKey === b.identityKeyPair?.pubKey &&
    a.identityKeyPair?.privKey === b.identityKeyPair?.privKey &&
    (!bothHaveDevices || a.deviceId === b.deviceId)
  );
}

export function revisionOf(snapshot: OmemoSnapshot): number {
  const revision = snapshot.__seq;
  return Number.isSafeInteger(revision) && Number(revision) >= 0 ? Number(revision) : 0;
}
