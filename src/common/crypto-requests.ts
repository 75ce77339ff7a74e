import type { OmemoSnapshot } from './omemo-snapshot';

/** What this device publishes so that others can write to it. */
export interface PublicBundle {
  deviceId: number;
  registrationId: number;
  identityKeyB64: string;
  signedPreKeyId: number;
  signedPreKeyPubB64: string;
  signedPreKeySigB64: string;
  preKeys: { id: number; pubB64: string }[];
}

/** Another device's bundle, as fetched from the server: all keys in base64. */
export interface PeerBundle {
  identityKey: string;
  registrationId?: number;
  signedPreKey: { keyId: number; publicKey: string; signature: string };
  preKey?: { keyId: number; publicKey: string };
}

/** The id of whatever is said of a moment only, such as a place on the map. */
export const OF_MOMENT = '';
/** Stands behind the id of what is sealed beside the texts. No stanza has this character. */
export const OF_CONTROL = '\0';

/** Where the key of a payload is kept, and for which message only. */
export interface KeptKeyRef {
  /** The address in the payload-key cache. */
  hash: string;
  /** The message's stable id; keys that were kept without one open any. */
  messageId?: string;
}

/** A message's sealed payload. */
export interface PayloadRef extends KeptKeyRef {
  ivB64: string;
  payloadB64: string;
}

interface PinnedIdentity {
  deviceId: number;
  identityKeyB64: string;
}

/** A message key sealed for one device; type 3 is a pre-key message, 1 a normal one. */
export interface SealedKey {
  type: 1 | 3;
  body: string;
  prekey: boolean;
}

export interface Device {
  jid: string;
  deviceId: number;
  /** The key that people know the device by: nothing is done with any other. */
  identityKeyB64?: string;
}

/**
 * Operations that change the key store answer with its record, to be made durable. Payload keys that
 * are stored apart aren't in it.
 */
interface Change {
  /** More changes follow at once, and the last of them brings the record for all. */
  snapshotLater?: boolean;
}

interface Changed {
  snapshot?: OmemoSnapshot;
}

/** Every operation of the crypto worker with its arguments and its result. */
export interface CryptoWorkerOps {
  ping: { args: object; result: 'pong' };
  loadSnapshot: { args: { snapshot?: OmemoSnapshot }; result: undefined };
  /** The whole record, or what the result of a change would bring. */
  dumpSnapshot: { args: { isChange?: boolean }; result: OmemoSnapshot };
  /** All payload keys are stored apart now. */
  noteKeysApart: { args: object; result: undefined };
  ensureIdentity: { args: object; result: { deviceId: number; registrationId: number } };
  getPublicBundle: { args: object; result: PublicBundle };
  processPreKey: {
    args: Device & Change & { bundle: PeerBundle; refresh?: boolean };
    result: OmemoSnapshot | undefined;
  };
  hasSession: { args: Device; result: boolean };
  encryptKey: { args: Device & Change & { keyB64: string }; result: SealedKey & Changed };
  decryptKey: {
    args: Device & Change & { bodyB64: string; prekey: boolean };
    result: { keyB64: string } & Changed;
  };
  decryptPayload: {
    args: Device & Change & { bodyB64: string; prekey: boolean; payload: PayloadRef };
    result: { keyB64: string; text: string } & Changed;
  };
  removeSession: { args: Device & Change; result: OmemoSnapshot | undefined };
  getCachedPayloadKey: { args: KeptKeyRef; result: string | null };
  putCachedPayloadKey: {
    args: Change & KeptKeyRef & { keyB64: string };
    result: OmemoSnapshot | undefined;
  };
  signTransferCode: {
    args: { content: string };
    result: { identityKeyB64: string; signatureB64: string };
  };
  /** Never true for a device whose key isn't named. */
  checkTransferCode: { args: Device & { content: string; signatureB64: string }; result: boolean };
  getPinnedIdentity: { args: Device; result: string | null };
  getPinnedIdentities: { args: { jid: string }; result: PinnedIdentity[] };
}

export type CryptoWorkerOp = keyof CryptoWorkerOps;

export type CryptoWorkerRequest<Op extends CryptoWorkerOp = CryptoWorkerOp> = {
  [Name in Op]: { id: number; op: Name } & CryptoWorkerOps[Name]['args'];
}[Op];

export type CryptoWorkerReply =
  { id: number; ok: true; result?: unknown } | { id: number; ok: false; error: string };
