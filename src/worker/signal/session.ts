import { base64ToBytes, bytesToBase64 } from '../../common/bytes';
import { generateKeyPair, isPublicKey, type KeyPair, storedKeyPair, typedPublicKey } from './curve';
import { SignalError } from './errors';
import { knowsChain, MAX_SKIPPED_KEYS, type Ratchet, stepReceiving, stepSending } from './ratchet';
import { openMessage, readSealedMessage, type SealedMessage, sealMessage } from './seal';
import { type PreKeyMessage, readPreKeyMessage, writePreKeyMessage } from './wire';
import { agreeAsInitiator, agreeAsResponder } from './x3dh';
import { verify } from './xeddsa';

/** Sessions replaced by newer ones still open what is on its way. */
const MAX_SESSIONS = 10;

/** What the protocol needs from the key store. An address is "<jid>.<device id>". */
export interface SignalStore {
  getIdentityKeyPair(): KeyPair;
  getLocalRegistrationId(): number;
  /** Pins the first key seen for a device, and fails for any other. */
  saveIdentity(address: string, identityKey: Uint8Array): void;
  /** The one-time key for a session that a peer begins; none for a base key that had it before. */
  takePreKey(id: number, peerBaseKey: string): KeyPair | undefined;
  loadSignedPreKey(id: number): KeyPair | undefined;
  loadSession(address: string): string | undefined;
  storeSession(address: string, record: string): void;
  /** Sessions out of a backup. The peer has gone on since, so nothing may be sealed with them. */
  loadPastSession(address: string): string | undefined;
  storePastSession(address: string, record: string): void;
}

/** The published keys of a device. */
export interface DeviceBundle {
  identityKey: Uint8Array;
  signedPreKey: { keyId: number; publicKey: Uint8Array; signature: Uint8Array };
  preKey?: { keyId: number; publicKey: Uint8Array };
}

interface Session {
  /** The peer's identity key. */
  identityKey: string;
  ratchet: Ratchet;
  /** Started by the peer: the base key of its first messages. */
  peerBaseKey?: string;
  /** Started here and not answered yet: what every message must carry until then. */
  opening?: { baseKey: string; signedPreKeyId: number; preKeyId?: number };
}

export function hasSession(store: SignalStore, address: string): boolean {
  return loadSessions(store, address).length > 0;
}

/** Starts a session from a bundle; the one in use before stays for messages on their way. */
export function startSession(store: SignalStore, address: string, bundle: DeviceBundle): void {
  const identityKey = typedPublicKey(bundle.identityKey);
  const signedPreKey = typedPublicKey(bundle.signedPreKey.publicKey);
  const preKey = bundle.preKey?.publicKey;
  const published = [identityKey, signedPreKey, preKey].filter((key) => key !== undefined);
  if (!published.every(isPublicKey)) {
    throw new SignalError('InvalidBundle', 'A key is malformed');
  }
  if (!verify(identityKey, signedPreKey, bundle.signedPreKey.signature)) {
    throw new SignalError('InvalidBundle', 'The signed pre-key has a wrong signature');
  }
  store.saveIdentity(address, identityKey);

  const base = generateKeyPair();
  const { rootKey } = agreeAsInitiator(
    { identity: store.getIdentityKeyPair(), base },
    { identityKey, signedPreKey, preKey },
  );
  const session: Session = {
    identityKey: bytesToBase64(identityKey),
    ratchet: {
      rootKey: bytesToBase64(rootKey),
      previousCounter: 0,
      // The signed pre-key stands in for the peer's first turn.
      receiving: [{ ratchetKey: bytesToBase64(signedPreKey), next: 0, skipped: [] }],
    },
    opening: {
      baseKey: bytesToBase64(base.pubKey),
      signedPreKeyId: bundle.signedPreKey.keyId,
      preKeyId: bundle.preKey?.keyId,
    },
  };
  storeSessions(store, address, [session, ...loadSessions(store, address)]);
}

export function encrypt(
  store: SignalStore,
  address: string,
  plaintext: Uint8Array,
): { type: 1 | 3; body: Uint8Array } {
  const [session, ...older] = loadSessions(store, address);
  if (!session) throw new SignalError('NoSession', `No record for device ${address}`);
  const peer = base64ToBytes(session.identityKey);
  store.saveIdentity(address, peer);

  const own = store.getIdentityKeyPair().pubKey;
  const { state, header, seed } = stepSending(session.ratchet);
  const message = sealMessage(plaintext, header, seed, { sender: own, receiver: peer });
  storeSessions(store, address, [{ ...session, ratchet: state }, ...older]);

  if (!session.opening) return { type: 1, body: message };
  const body = writePreKeyMessage({
    ...session.opening,
    baseKey: base64ToBytes(session.opening.baseKey),
    registrationId: store.getLocalRegistrationId(),
    identityKey: own,
    message,
  });
  return { type: 3, body };
}

/** Opens a message of a running session. */
export function decrypt(store: SignalStore, address: string, bytes: Uint8Array): Uint8Array {
  const sessions = loadSessions(store, address);
  const message = readSealedMessage(bytes);
  if (sessions.length > 0) return openWithAny(store, address, sessions, message);
  const past = openWithPast(store, address, message);
  if (past) return past;
  throw new SignalError('NoSession', `No record for device ${address}`);
}

/** Opens a message that brings its session along, as all do until the first answer. */
export function decryptPreKeyMessage(
  store: SignalStore,
  address: string,
  bytes: Uint8Array,
): Uint8Array {
  const message = readPreKeyMessage(bytes);
  store.saveIdentity(address, message.identityKey);
  const sealed = readSealedMessage(message.message);
  const sessions = loadSessions(store, address);
  const peerBaseKey = bytesToBase64(message.baseKey);
  const started = sessions.filter((session) => session.peerBaseKey === peerBaseKey);
  if (started.length > 0) return openWithAny(store, address, sessions, sealed);
  const past = openWithPast(store, address, sealed);
  if (past) return past;

  const session = answerSession(store, message);
  const opened = openWith(store, session, sealed);
  storeSessions(store, address, [opened.session, ...sessions]);
  return opened.plaintext;
}

function answerSession(store: SignalStore, message: PreKeyMessage): Session {
  const signedPreKey = store.loadSignedPreKey(message.signedPreKeyId);
  if (!signedPreKey) {
    throw new SignalError('InvalidMessage', `Unknown signed pre-key ${message.signedPreKeyId}`);
  }
  const peerBaseKey = bytesToBase64(message.baseKey);
  const preKey =
    message.preKeyId === undefined ? undefined : store.takePreKey(message.preKeyId, peerBaseKey);
  if (message.preKeyId !== undefined && !preKey) {
    throw new SignalError('InvalidMessage', `One-time pre-key ${message.preKeyId} is used up`);
  }
  const { rootKey, chainKey } = agreeAsResponder(
    { identity: store.getIdentityKeyPair(), signedPreKey, preKey },
    message,
  );
  return {
    identityKey: bytesToBase64(message.identityKey),
    peerBaseKey,
    ratchet: {
      rootKey: bytesToBase64(rootKey),
      sending: {
        ratchetKey: storedKeyPair(signedPreKey),
        chainKey: bytesToBase64(chainKey),
        next: 0,
      },
      previousCounter: 0,
      receiving: [],
    },
  };
}

/** The session that opens a message is the one the peer uses, so it becomes ours too. */
function openWithAny(
  store: SignalStore,
  address: string,
  sessions: Session[],
  message: SealedMessage,
): Uint8Array {
  const known = sessions.filter((session) =>
    knowsChain(session.ratchet, message.header.ratchetKey),
  );
  // Without a key pair of its own turn a session can't take up a new key of the peer.
  const candidates = known.length > 0 ? known : sessions.filter(({ ratchet }) => ratchet.sending);
  let failure: unknown;
  for (const candidate of candidates) {
    try {
      const { session, plaintext } = openWith(store, candidate, message);
      store.saveIdentity(address, base64ToBytes(session.identityKey));
      const others = sessions.filter((other) => other !== candidate);
      storeSessions(store, address, [session, ...others]);
      return plaintext;
    } catch (error) {
      failure ??= error;
    }
  }
  const past = openWithPast(store, address, message);
  if (past) return past;
  throw failure ?? new SignalError('InvalidMessage', 'Bad MAC');
}

/** What was written before this device came back from a backup. Each message opens once here, too. */
function openWithPast(
  store: SignalStore,
  address: string,
  message: SealedMessage,
): Uint8Array | undefined {
  const sessions = readSessions(store.loadPastSession(address));
  for (const [index, session] of sessions.entries()) {
    try {
      const opened = openWith(store, session, message);
      const next = boundSkippedKeys(sessions.with(index, opened.session));
      store.storePastSession(address, JSON.stringify(next));
      return opened.plaintext;
    } catch {
      // It belongs to another session, as most do.
    }
  }
  return undefined;
}

function openWith(store: SignalStore, session: Session, message: SealedMessage) {
  const { state, seed } = stepReceiving(session.ratchet, message.header);
  const plaintext = openMessage(message, seed, {
    sender: base64ToBytes(session.identityKey),
    receiver: store.getIdentityKeyPair().pubKey,
  });
  const answered: Session = { ...session, ratchet: state, opening: undefined };
  return { session: answered, plaintext };
}

function loadSessions(store: SignalStore, address: string): Session[] {
  return readSessions(store.loadSession(address));
}

/** An unreadable record counts as none: a session, unlike an identity, is soon replaced. */
function readSessions(record = '[]'): Session[] {
  try {
    const sessions: unknown = JSON.parse(record);
    return Array.isArray(sessions) ? (sessions as Session[]) : [];
  } catch {
    return [];
  }
}

function storeSessions(store: SignalStore, address: string, sessions: Session[]): void {
  store.storeSession(address, JSON.stringify(boundSkippedKeys(sessions.slice(0, MAX_SESSIONS))));
}

/** A peer decides how many keys are skipped, so all sessions with it share one allowance. */
function boundSkippedKeys(sessions: Session[]): Session[] {
  let room = MAX_SKIPPED_KEYS;
  return sessions.map((session) => {
    const receiving = session.ratchet.receiving.map((chain) => {
      const skipped = room > 0 ? chain.skipped.slice(-room) : [];
      room -= skipped.length;
      return { ...chain, skipped };
    });
    return { ...session, ratchet: { ...session.ratchet, receiving } };
  });
}
