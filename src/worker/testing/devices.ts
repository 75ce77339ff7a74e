/*
 * Builds two kinds of device behind one interface, so that a test can let the worker's code talk
 * to an independent library in either direction. One kind sends operations to the request handler,
 * the other drives the library over a storage in memory. A conversation starts when one side
 * passes the other's bundle to meet; what write returns then goes to the other side's read.
 * Bundles and message bodies travel as base64, which is where the two kinds of device come
 * together.
 */
import {
  KeyHelper,
  type KeyPairType,
  SessionBuilder,
  SessionCipher,
  SignalProtocolAddress,
  type StorageType,
} from '@privacyresearch/libsignal-protocol-typescript';
import { base64ToBytes, bytesToBase64, utf8ToBase64 } from '../../common/bytes';
import type {
  CryptoWorkerOp,
  CryptoWorkerOps,
  CryptoWorkerRequest,
  PeerBundle,
} from '../../common/crypto-requests';
import { createRequestHandler } from '../operations';

/** A message as it travels. */
export interface Sent {
  /**
   * Tells the reader which way to open the body: true while the message still carries what the
   * receiver needs to begin the session.
   */
  prekey: boolean;
  bodyB64: string;
}

/** A device that talks to one other, whichever implementation it runs. */
export interface TestDevice {
  jid: string;
  /**
   * With withoutPreKey the one-time key is left out, so the session is agreed from the identity
   * and signed keys alone.
   */
  bundle(options?: { withoutPreKey?: boolean }): Promise<PeerBundle>;
  meet(bundle: PeerBundle): Promise<void>;
  write(text: string): Promise<Sent>;
  read(message: Sent): Promise<string>;
}

/**
 * Both kinds of device file their peer under this id, so it stands for the other end and not for
 * the device itself.
 */
const DEVICE_ID = 7;

/** A device that runs the worker's own code. */
export async function makeOwnDevice(
  jid: string,
  peer: string,
): Promise<
  TestDevice & {
    ask<Op extends CryptoWorkerOp>(
      op: Op,
      args: CryptoWorkerOps[Op]['args'],
    ): CryptoWorkerOps[Op]['result'];
  }
> {
  const handle = createRequestHandler();
  const ask = <Op extends CryptoWorkerOp>(op: Op, args: CryptoWorkerOps[Op]['args']) => {
    // The handler is called directly and its reply is the return value, so no replies need
    // matching and one fixed id will do.
    const reply = handle({ id: 1, op, ...args } as CryptoWorkerRequest);
    // A failed operation becomes an exception, which the async methods below pass on as a rejected
    // promise.
    if (!reply.ok) throw new Error(reply.error);
    return reply.result as CryptoWorkerOps[Op]['result'];
  };
  const device = { jid: peer, deviceId: DEVICE_ID };
  ask('ensureIdentity', {});
  return {
    jid,
    ask,
    async bundle({ withoutPreKey } = {}) {
      const own = ask('getPublicBundle', {});
      // Takes the first key listed at the time of the call; an empty list gives undefined, and the
      // bundle then goes out without a one-time key.
      const [preKey] = own.preKeys;
      return {
        identityKey: own.identityKeyB64,
        registrationId: own.registrationId,
        signedPreKey: {
          keyId: own.signedPreKeyId,
          publicKey: own.signedPreKeyPubB64,
          signature: own.signedPreKeySigB64,
        },
        preKey:
          withoutPreKey || !preKey ? undefined : { keyId: preKey.id, publicKey: preKey.pubB64 },
      };
    },
    async meet(bundle) {
      ask('processPreKey', { ...device, bundle, refresh: true, snapshotLater: true });
    },
    async write(text) {
      // The operation takes a key in base64, so the text goes in as its UTF-8 bytes and read
      // undoes the same two steps.
      const sealed = ask('encryptKey', {
        ...device,
        keyB64: utf8ToBase64(text),
        snapshotLater: true,
      });
      return { prekey: sealed.prekey, bodyB64: sealed.body };
    },
    async read(message) {
      // The fields of Sent carry the names of this operation's arguments, so the message can be
      // spread in as it is.
      const { keyB64 } = ask('decryptKey', { ...device, ...message, snapshotLater: true });
      return new TextDecoder().decode(base64ToBytes(keyB64));
    },
  };
}

/** A device that runs an independent implementation of the protocol. */
export async function makeReferenceDevice(
  jid: string,
  peer: string,
): Promise<
  TestDevice & { seal(bytes: Uint8Array): Promise<Sent>; open(message: Sent): Promise<Uint8Array> }
> {
  const identity = await KeyHelper.generateIdentityKeyPair();
  const registrationId = KeyHelper.generateRegistrationId();
  const signedPreKey = await KeyHelper.generateSignedPreKey(identity, 3);
  const preKey = await KeyHelper.generatePreKey(11);
  const storage = makeStorage(identity, registrationId);
  // Both pairs must be stored under the ids that bundle publishes, because a peer's first message
  // names them only by id.
  await storage.storeSignedPreKey(signedPreKey.keyId, signedPreKey.keyPair);
  // The only one-time key of this device: bundle offers it on each call, even once removePreKey
  // has dropped it from the storage.
  await storage.storePreKey(preKey.keyId, preKey.keyPair);
  const address = new SignalProtocolAddress(peer, DEVICE_ID);
  // A new cipher for each call loses nothing, since the session itself lives in the storage.
  const cipher = () => new SessionCipher(storage, address);

  async function seal(bytes: Uint8Array): Promise<Sent> {
    // The copy gives a buffer of exactly these bytes. If a 32-byte view into an 80-byte buffer
    // came in, its own buffer would have all 80 encrypted.
    const { type, body } = await cipher().encrypt(new Uint8Array(bytes).buffer);
    // The library returns the body as a string with one character per byte, which btoa takes
    // directly.
    return { prekey: type === 3, bodyB64: btoa(body ?? '') };
  }

  async function open({ prekey, bodyB64 }: Sent): Promise<Uint8Array> {
    const opened = prekey
      ? await cipher().decryptPreKeyWhisperMessage(bufferOf(bodyB64))
      : await cipher().decryptWhisperMessage(bufferOf(bodyB64));
    return new Uint8Array(opened);
  }

  return {
    jid,
    seal,
    open,
    async bundle({ withoutPreKey } = {}) {
      return {
        identityKey: textOf(identity.pubKey),
        registrationId,
        signedPreKey: {
          keyId: signedPreKey.keyId,
          publicKey: textOf(signedPreKey.keyPair.pubKey),
          signature: textOf(signedPreKey.signature),
        },
        preKey: withoutPreKey
          ? undefined
          : { keyId: preKey.keyId, publicKey: textOf(preKey.keyPair.pubKey) },
      };
    },
    async meet(bundle) {
      // The builder leaves the new session in the shared storage, where the next cipher finds it
      // under the same address.
      await new SessionBuilder(storage, address).processPreKey({
        identityKey: bufferOf(bundle.identityKey),
        registrationId: bundle.registrationId,
        signedPreKey: {
          keyId: bundle.signedPreKey.keyId,
          publicKey: bufferOf(bundle.signedPreKey.publicKey),
          signature: bufferOf(bundle.signedPreKey.signature),
        },
        preKey: bundle.preKey && {
          keyId: bundle.preKey.keyId,
          publicKey: bufferOf(bundle.preKey.publicKey),
        },
      });
    },
    write: (text) => seal(new TextEncoder().encode(text)),
    read: async (message) => new TextDecoder().decode(await open(message)),
  };
}

function makeStorage(identity: KeyPairType, registrationId: number): StorageType {
  // Holds both sorts of pre-key; the prefix in the map key keeps a one-time key and a signed key
  // with the same id apart.
  const pairs = new Map<string, KeyPairType>();
  const sessions = new Map<string, string>();
  return {
    getIdentityKeyPair: async () => identity,
    getLocalRegistrationId: async () => registrationId,
    // Accepts any identity, and saveIdentity below records none, so a peer's changed identity key
    // goes unnoticed on this side.
    isTrustedIdentity: async () => true,
    saveIdentity: async () => false,
    loadPreKey: async (id) => pairs.get(`one-time ${id}`),
    storePreKey: async (id, pair) => void pairs.set(`one-time ${id}`, pair),
    removePreKey: async (id) => void pairs.delete(`one-time ${id}`),
    loadSignedPreKey: async (id) => pairs.get(`signed ${id}`),
    storeSignedPreKey: async (id, pair) => void pairs.set(`signed ${id}`, pair),
    removeSignedPreKey: async (id) => void pairs.delete(`signed ${id}`),
    loadSession: async (address) => sessions.get(address),
    storeSession: async (address, record) => void sessions.set(address, record),
  };
}

function textOf(buffer: ArrayBuffer): string {
  return bytesToBase64(new Uint8Array(buffer));
}

function bufferOf(text: string): ArrayBuffer {
  // Hands over the whole underlying buffer, so it relies on base64ToBytes returning an array that
  // fills its buffer from end to end.
  return base64ToBytes(text).buffer;
}
