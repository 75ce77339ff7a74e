import { base64ToBytes, bytesToBase64 } from '../common/bytes';
import type {
  CryptoWorkerOp,
  CryptoWorkerOps,
  CryptoWorkerReply,
  CryptoWorkerRequest,
  Device,
  PeerBundle,
} from '../common/crypto-requests';
import { openOmemoPayload } from '../common/omemo-payload';
import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { ensureIdentity, getPublicBundle } from './identity';
import { WorkerKeyStore } from './key-store';
import { getCachedPayloadKey, putCachedPayloadKey, recordOfChange } from './payload-key-cache';
import { typedPublicKey } from './signal/curve';
import {
  type DeviceBundle,
  decrypt,
  decryptPreKeyMessage,
  encrypt,
  hasSession,
  startSession,
} from './signal/session';
import { isTransferCodeSignedBy, signTransferCode } from './transfer-proof';

type Operations = {
  [Op in CryptoWorkerOp]: (request: CryptoWorkerOps[Op]['args']) => CryptoWorkerOps[Op]['result'];
};

/** Answers the requests of one worker, each wholly done or without any trace in the key store. */
export function createRequestHandler(): (request: CryptoWorkerRequest) => CryptoWorkerReply {
  const store = new WorkerKeyStore();
  const operations = createOperations(store);
  return (request) => {
    const { id, op } = request;
    if (!Object.hasOwn(operations, op)) return { id, ok: false, error: 'unknown op' };
    try {
      const run = operations[op] as (request: CryptoWorkerRequest) => unknown;
      return { id, ok: true, result: store.transaction(() => run(request)) };
    } catch (error) {
      return { id, ok: false, error: errorText(error) };
    }
  };
}

function createOperations(store: WorkerKeyStore): Operations {
  const record = (request: { snapshotLater?: boolean }): OmemoSnapshot | undefined =>
    request.snapshotLater ? undefined : recordOfChange(store);

  return {
    ping: () => 'pong',
    loadSnapshot({ snapshot }) {
      store.loadSnapshot(snapshot ?? {});
    },
    dumpSnapshot: ({ isChange }) => (isChange ? recordOfChange(store) : store.dumpSnapshot()),
    noteKeysApart() {
      store.keysTogether.clear();
    },
    ensureIdentity: () => ensureIdentity(store),
    getPublicBundle: () => getPublicBundle(store),

    processPreKey(request) {
      const address = boundAddress(store, request);
      if (request.refresh || !hasSession(store, address)) {
        startSession(store, address, readBundle(request.bundle));
      }
      return record(request);
    },
    hasSession: (request) => hasSession(store, addressOf(request)),
    removeSession(request) {
      store.removeSession(addressOf(request));
      return record(request);
    },

    encryptKey(request) {
      const { type, body } = encrypt(
        store,
        boundAddress(store, request),
        base64ToBytes(request.keyB64),
      );
      return { type, body: bytesToBase64(body), prekey: type === 3, snapshot: record(request) };
    },
    decryptKey(request) {
      const keyB64 = bytesToBase64(openKey(store, request));
      return { keyB64, snapshot: record(request) };
    },
    decryptPayload(request) {
      const { payload } = request;
      const key = openKey(store, request);
      const text = openOmemoPayload(
        key,
        base64ToBytes(payload.ivB64),
        base64ToBytes(payload.payloadB64),
      );
      if (!payload.hash) throw new Error('OMEMO payload cache address is missing');
      const keyB64 = bytesToBase64(key);
      putCachedPayloadKey(store, payload, keyB64);
      return { keyB64, text, snapshot: record(request) };
    },

    getCachedPayloadKey: (request) => getCachedPayloadKey(store, request),
    putCachedPayloadKey(request) {
      putCachedPayloadKey(store, request, request.keyB64);
      return record(request);
    },
    signTransferCode: ({ content }) => signTransferCode(store, content),
    checkTransferCode: ({ identityKeyB64 = '', content, signatureB64 }) =>
      isTransferCodeSignedBy(identityKeyB64, content, signatureB64),
    getPinnedIdentity: (request) => pinnedIdentity(store, addressOf(request)),
    getPinnedIdentities: ({ jid }) =>
      store.devicesOf('identity', jid).flatMap((deviceId) => {
        const identityKeyB64 = pinnedIdentity(store, addressOf({ jid, deviceId }));
        return identityKeyB64 ? [{ deviceId, identityKeyB64 }] : [];
      }),
  };
}

function openKey(
  store: WorkerKeyStore,
  message: Device & { bodyB64: string; prekey: boolean },
): Uint8Array {
  const open = message.prekey ? decryptPreKeyMessage : decrypt;
  return open(store, boundAddress(store, message), base64ToBytes(message.bodyB64));
}

function readBundle({ identityKey, signedPreKey, preKey }: PeerBundle): DeviceBundle {
  return {
    identityKey: base64ToBytes(identityKey),
    signedPreKey: {
      keyId: signedPreKey.keyId,
      publicKey: base64ToBytes(signedPreKey.publicKey),
      signature: base64ToBytes(signedPreKey.signature),
    },
    preKey: preKey && { keyId: preKey.keyId, publicKey: base64ToBytes(preKey.publicKey) },
  };
}

function pinnedIdentity(store: WorkerKeyStore, address: string): string | null {
  const key = store.get(`identity:${address}`);
  return typeof key === 'string' ? key : null;
}

function addressOf({ jid, deviceId }: Device): string {
  return `${jid}.${deviceId}`;
}

/** Fails when the store knows the device by another key than people do. */
function boundAddress(store: WorkerKeyStore, device: Device): string {
  const address = addressOf(device);
  const { identityKeyB64 } = device;
  if (identityKeyB64) store.saveIdentity(address, typedPublicKey(base64ToBytes(identityKeyB64)));
  return address;
}

function errorText(error: unknown): string {
  return error instanceof Error ? `${error.name}: ${error.message}` : String(error);
}
