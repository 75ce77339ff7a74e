import { base64ToBytes, bytesToBase64 } from '../common/bytes';
import { isDeviceId, type OmemoSnapshot, type StoredKeyPair } from '../common/omemo-snapshot';
import {
  equalSecrets,
  isPublicKey,
  type KeyPair,
  publicKeyCore,
  readKeyPair,
  storedKeyPair,
  typedPublicKey,
} from './signal/curve';
import type { SignalStore } from './signal/session';

const KEPT_USED_PRE_KEYS = 100;
/** Who fetched the key before it was replaced, or before a return from a backup, has written by then. */
const PAST_KEY_LIFE_MS = 7 * 24 * 60 * 60_000;
/** More than a household has devices: only somebody who fills the store comes here. */
const MAX_SESSIONS_PER_PRE_KEY = 20;

/** The one key store of the worker: an account's whole record, changed in place. */
export class WorkerKeyStore implements SignalStore {
  private store: OmemoSnapshot = {};
  /** What the running transaction found under the keys that it changed. */
  private readonly replaced = new Map<string, unknown>();
  /** The payload keys that aren't stored apart, by cache address. */
  readonly keysTogether = new Set<string>();

  loadSnapshot(snapshot: OmemoSnapshot): void {
    this.store = Object.fromEntries(
      Object.entries(snapshot).filter(([key]) => !key.startsWith('devices:')),
    );
    this.replaced.clear();
    this.keysTogether.clear();
    const order = this.get('keycacheOrder');
    for (const hash of Array.isArray(order) ? order : []) this.keysTogether.add(hash);
  }

  /** What is to be written. It leaves out the used keys whose time is over. */
  dumpSnapshot(): OmemoSnapshot {
    this.dropPastKeys();
    return { ...this.store };
  }

  /** Runs a step that leaves either its whole change behind or none. */
  transaction<Result>(step: () => Result): Result {
    this.replaced.clear();
    try {
      return step();
    } catch (error) {
      for (const [key, value] of this.replaced) {
        if (value === undefined) delete this.store[key];
        else this.store[key] = value;
      }
      throw error;
    }
  }

  get<Key extends string & keyof OmemoSnapshot>(key: Key): OmemoSnapshot[Key] | undefined {
    return Object.hasOwn(this.store, key) ? this.store[key] : undefined;
  }

  put<Key extends string & keyof OmemoSnapshot>(key: Key, value: OmemoSnapshot[Key]): void {
    this.keepReplaced(key);
    this.store[key] = value;
  }

  remove(key: string): void {
    this.keepReplaced(key);
    delete this.store[key];
  }

  isTrustedIdentity(address: string, identityKey: Uint8Array): boolean {
    return acceptsIdentityKey(this.loadIdentityKey(address), identityKey);
  }

  loadIdentityKey(address: string): Uint8Array | undefined {
    const known = this.get(`identity:${address}`);
    return typeof known === 'string' ? base64ToBytes(known) : undefined;
  }

  saveIdentity(address: string, identityKey: Uint8Array): void {
    if (!this.isTrustedIdentity(address, identityKey)) {
      throw new Error('OMEMO_IDENTITY_CHANGED: known device key changed');
    }
    const text = bytesToBase64(identityKey);
    if (this.get(`identity:${address}`) !== text) this.put(`identity:${address}`, text);
  }

  loadPreKey(id: number): KeyPair | undefined {
    return this.readPair(`prekey:${id}`);
  }

  storePreKey(id: number, pair: KeyPair): void {
    this.put(`prekey:${id}`, storedKeyPair(pair));
  }

  /**
   * A used key stays for the other peers that found it published before it was replaced. Each base
   * key gets it only once: a second time it would open an old message that somebody plays again.
   */
  takePreKey(id: number, peerBaseKey: string): KeyPair | undefined {
    const allUsed = this.get('usedPreKeys') ?? [];
    const used = allUsed.find((preKey) => preKey.id === id);
    const pair = used?.pair ?? (this.get(`prekey:${id}`) as StoredKeyPair | undefined);
    const baseKeys = used?.baseKeys ?? [];
    if (!pair || baseKeys.includes(peerBaseKey) || baseKeys.length >= MAX_SESSIONS_PER_PRE_KEY) {
      return undefined;
    }
    const others = allUsed.filter((preKey) => preKey !== used);
    const usedAt = used?.usedAt ?? Date.now();
    const current = { id, pair, baseKeys: [...baseKeys, peerBaseKey], usedAt };
    this.put('usedPreKeys', [...others, current].slice(-KEPT_USED_PRE_KEYS));
    this.remove(`prekey:${id}`);
    return typedPair(pair);
  }

  loadSignedPreKey(id: number): KeyPair | undefined {
    return this.readPair(`signedPreKey:${id}`);
  }

  storeSignedPreKey(id: number, pair: KeyPair, signature: Uint8Array): void {
    this.put(`signedPreKey:${id}`, storedKeyPair(pair));
    this.put(`signedPreKeySig:${id}`, bytesToBase64(signature));
  }

  loadSession(address: string): string | undefined {
    const record = this.get(`session:${address}`);
    return typeof record === 'string' ? record : undefined;
  }

  storeSession(address: string, record: string): void {
    this.put(`session:${address}`, record);
  }

  loadPastSession(address: string): string | undefined {
    const record = this.get(`pastSession:${address}`);
    return typeof record === 'string' ? record : undefined;
  }

  storePastSession(address: string, record: string): void {
    this.put(`pastSession:${address}`, record);
  }

  removeSession(address: string): void {
    this.remove(`session:${address}`);
  }

  /** Every session with a JID; that of "mama@home.example" isn't one with "mama@home". */
  removeAllSessions(jid: string): void {
    this.removeSession(jid);
    for (const deviceId of this.devicesOf('session', jid)) {
      this.removeSession(`${jid}.${deviceId}`);
    }
  }

  /** The device ids under which the record holds something about a JID. */
  devicesOf(kind: 'identity' | 'session', jid: string): number[] {
    const prefix = `${kind}:${jid}.`;
    return Object.keys(this.store)
      .filter((key) => key.startsWith(prefix))
      .map((key) => key.slice(prefix.length))
      .filter((suffix) => /^[1-9]\d*$/.test(suffix))
      .map(Number)
      .filter(isDeviceId);
  }

  getIdentityKeyPair(): KeyPair {
    const pair = this.readPair('identityKeyPair');
    if (!pair) throw new Error('OMEMO_STORE_INVALID: no identity key pair');
    return pair;
  }

  getLocalRegistrationId(): number {
    return this.get('registrationId') ?? 0;
  }

  /** With such a key, recorded traffic and the first messages in it could be opened for ever. */
  private dropPastKeys(): void {
    const now = Date.now();
    const { restoredAt } = this.store;
    if (restoredAt !== undefined && !(Math.abs(now - restoredAt) < PAST_KEY_LIFE_MS)) {
      for (const key of Object.keys(this.store))
        if (key.startsWith('pastSession:')) this.remove(key);
      this.remove('restoredAt');
    }
    const used = this.get('usedPreKeys');
    if (!used) return;
    const kept = used
      // Older versions noted no time.
      .map((preKey) => ({ usedAt: now, ...preKey }))
      // Nor may a clock that was wrong keep a key for years.
      .filter(({ usedAt }) => Math.abs(now - usedAt) < PAST_KEY_LIFE_MS);
    this.put('usedPreKeys', kept);
  }

  private keepReplaced(key: string): void {
    if (!this.replaced.has(key)) this.replaced.set(key, this.get(key));
  }

  private readPair(key: string): KeyPair | undefined {
    const stored = this.get(key) as StoredKeyPair | undefined;
    return stored && typedPair(stored);
  }
}

function typedPair(stored: StoredKeyPair): KeyPair {
  const { pubKey, privKey } = readKeyPair(stored);
  return { pubKey: typedPublicKey(pubKey), privKey };
}

/** The first key seen for a device is the only one it may ever have. */
function acceptsIdentityKey(known: Uint8Array | undefined, candidate: Uint8Array): boolean {
  if (!isPublicKey(candidate)) return false;
  return !known || equalSecrets(publicKeyCore(known), publicKeyCore(candidate));
}
