import { getBridge } from '../bridge/bridge';
import type { Device, PayloadRef, PeerBundle, SealedKey } from '../common/crypto-requests';
import type { BareJid } from '../common/jid';
import {
  hasIdentityAndDevice,
  type OmemoSnapshot,
  sameIdentity,
  snapshotHasIdentity,
} from '../common/omemo-snapshot';
import { appLog } from '../platform/log';
import { isStorageRefused } from '../platform/page-storage';
import { BrowserAccountLock } from './account-lock';
import { fingerprintFromPubB64 } from './fingerprint';
import { KeysUnreadable } from './key-trouble';
import { reusableKeys } from './restored-keys';
import { createSnapshotStore } from './snapshot-store';
import { deviceTrust } from './trust';
import type { WorkerLife } from './worker-life';
import { createWorkerQueue } from './worker-queue';

const PING_TIMEOUT_MS = 5000;

/**
 * The page's only way to the crypto worker. Accounts and JIDs are bare. Operations that are started
 * together are made durable together, so callers should not wait for one device after the other.
 */
export function createWorkerClient({ startWorker = startCryptoWorker, trust = deviceTrust } = {}) {
  const store = createSnapshotStore();
  const lock = new BrowserAccountLock();
  const queue = createWorkerQueue({ startWorker, store, hydrate });

  /** The worker has never heard of trust, so it is told whose keys it may use. */
  function knownDevice(jid: BareJid, deviceId: number): Device {
    return { jid, deviceId, identityKeyB64: trust.pinnedIdentity(jid, deviceId) };
  }

  async function hydrate(account: string, life: WorkerLife): Promise<void> {
    const isOwned = hasHostStore() || lock.currentAccount() === account;
    if (life.hydratedAccount === account && isOwned) return;
    life.hydratedAccount = null;
    // Another tab may hold the keys, so they are read only once they are ours.
    await takeAccount(account);
    life.check();
    const snapshot = await store.loadDurableSnapshot(account);
    life.check();
    const areKeysApart =
      hasIdentityAndDevice(snapshot) && (await store.persistDurableNow(account, snapshot));
    await life.request('loadSnapshot', { snapshot });
    if (areKeysApart) await life.request('noteKeysApart', {});
    life.hydratedAccount = account;
    appLog.marker('OMEMO_HYDRATED', {
      account,
      keys: Object.keys(snapshot).length,
      hasIdentity: snapshotHasIdentity(snapshot),
      deviceId: snapshot.deviceId ?? null,
    });
  }

  async function takeAccount(account: string): Promise<void> {
    // Keys in this page's memory are no other tab's either.
    if (hasHostStore() || isStorageRefused) {
      await lock.release();
    } else if (lock.currentAccount() !== account) {
      await store.flushOmemoNow();
      await lock.acquire(account, navigator.locks);
    }
  }

  /** Ends the worker. Later operations wait until its account has been left in good order. */
  function resetWorker(): Promise<void> {
    queue.end('OMEMO worker reset');
    return queue.runAlone(leaveAccount).catch((error) => {
      appLog.error('omemo', 'account ownership drain failed', error);
    });
  }

  async function leaveAccount(): Promise<void> {
    try {
      await store.flushOmemoNow();
    } finally {
      await lock.release();
    }
  }

  /** For keys that can't be read. The next operation finds none. */
  async function setKeysAside(jid: string): Promise<void> {
    const account = jid.toLowerCase();
    await resetWorker();
    await queue.runAlone(async () => {
      await takeAccount(account);
      await store.setKeysAside(account);
    });
  }

  async function workerPing(): Promise<boolean> {
    try {
      const ping = (life: WorkerLife) => life.request('ping', {}, PING_TIMEOUT_MS);
      return (await queue.runAlone(ping)) === 'pong';
    } catch {
      return false;
    }
  }

  async function workerEnsureIdentity(jid: string) {
    const account = jid.toLowerCase();
    const identity = await queue.perform(account, 'ensureIdentity', {});
    appLog.info('omemo', 'identity ensure done', { account, ...identity });
    return identity;
  }

  async function workerGetFingerprint(account: string) {
    const snapshot = await queue.perform(account.toLowerCase(), 'dumpSnapshot', {});
    const { deviceId, identityKeyPair } = snapshot;
    if (!deviceId || !identityKeyPair) return null;
    return { deviceId, fingerprint: fingerprintFromPubB64(identityKeyPair.pubKey) };
  }

  /** The account's keys for a backup, or null when it has none. */
  function exportIdentitySnapshot(account: string): Promise<OmemoSnapshot | null> {
    return queue.runAlone(async () => {
      await store.flushOmemoNow();
      const snapshot = await store.loadDurableSnapshot(account);
      return hasIdentityAndDevice(snapshot) ? snapshot : null;
    });
  }

  /**
   * Puts the keys of a backup in place of the account's own; false where a host holds others already,
   * which stay: people know this device by them. Sessions have to begin anew.
   */
  async function restoreIdentitySnapshot(jid: string, backup: OmemoSnapshot): Promise<boolean> {
    const account = jid.toLowerCase();
    if (!account || !snapshotHasIdentity(backup)) {
      throw new Error('OMEMO restore has no valid identity');
    }
    await resetWorker();
    return queue.runAlone(async (life) => {
      await takeAccount(account);
      // The new revision must follow that of the keys there are.
      const current = await loadOrSetAside(account);
      life.check();
      const isSame = snapshotHasIdentity(current) && sameIdentity(current, backup);
      if (snapshotHasIdentity(current) && !isSame && hasHostStore()) return false;
      // The same keys as they are now know more than the backup, which would open old messages again.
      await life.request('loadSnapshot', { snapshot: reusableKeys(isSame ? current : backup) });
      await life.request('ensureIdentity', {});
      await queue.commitSnapshot(account, life);
      life.hydratedAccount = account;
      return true;
    });
  }

  /** Damaged keys must not keep the good ones of a backup out. */
  async function loadOrSetAside(account: string): Promise<OmemoSnapshot> {
    try {
      return await store.loadDurableSnapshot(account);
    } catch (error) {
      if (!(error instanceof KeysUnreadable && error.isDamaged)) throw error;
      await store.setKeysAside(account);
      return {};
    }
  }

  return {
    loadDurableSnapshot: store.loadDurableSnapshot,
    flushOmemoNow: store.flushOmemoNow,
    isWorkerDead: queue.isDead,
    resetWorker,
    exportIdentitySnapshot,
    restoreIdentitySnapshot,
    setKeysAside,
    workerPing,
    workerEnsureIdentity,
    workerGetFingerprint,

    workerLoadAccount: (account: string): Promise<void> =>
      queue.runAlone((life) => hydrate(account.toLowerCase(), life)),

    workerGetPublicBundle: (account: string) =>
      queue.perform(account.toLowerCase(), 'getPublicBundle', {}),

    async workerProcessPreKey(
      account: string,
      jid: BareJid,
      deviceId: number,
      bundle: PeerBundle,
      refresh = false,
    ): Promise<void> {
      const args = { ...knownDevice(jid, deviceId), bundle, refresh };
      await queue.perform(account.toLowerCase(), 'processPreKey', args);
    },

    workerHasSession: (account: string, jid: string, deviceId: number) =>
      queue.perform(account.toLowerCase(), 'hasSession', { jid, deviceId }),

    async workerEncryptKey(
      account: string,
      jid: BareJid,
      deviceId: number,
      keyB64: string,
    ): Promise<SealedKey> {
      const args = { ...knownDevice(jid, deviceId), keyB64 };
      const sealed = await queue.perform(account.toLowerCase(), 'encryptKey', args);
      return { type: sealed.type, body: sealed.body, prekey: sealed.prekey };
    },

    async workerDecryptKey(
      account: string,
      jid: BareJid,
      deviceId: number,
      bodyB64: string,
      prekey: boolean,
    ): Promise<string> {
      const args = { ...knownDevice(jid, deviceId), bodyB64, prekey };
      return (await queue.perform(account.toLowerCase(), 'decryptKey', args)).keyB64;
    },

    async workerDecryptPayload(
      account: string,
      jid: BareJid,
      deviceId: number,
      bodyB64: string,
      prekey: boolean,
      payload: PayloadRef,
    ): Promise<{ keyB64: string; text: string }> {
      const args = { ...knownDevice(jid, deviceId), bodyB64, prekey, payload };
      const opened = await queue.perform(account.toLowerCase(), 'decryptPayload', args);
      return { keyB64: opened.keyB64, text: opened.text };
    },

    async workerRemoveSession(account: string, jid: string, deviceId: number): Promise<void> {
      await queue.perform(account.toLowerCase(), 'removeSession', { jid, deviceId });
    },

    /** Refused to any message but the one that the key was kept for. */
    workerGetCachedPayloadKey: (account: string, hash: string, messageId?: string) =>
      queue.perform(account.toLowerCase(), 'getCachedPayloadKey', { hash, messageId }),

    async workerCachePayloadKey(
      account: string,
      hash: string,
      keyB64: string,
      messageId?: string,
    ): Promise<void> {
      const args = { hash, keyB64, messageId };
      await queue.perform(account.toLowerCase(), 'putCachedPayloadKey', args);
    },

    workerSignTransferCode: (account: string, content: string) =>
      queue.perform(account.toLowerCase(), 'signTransferCode', { content }),

    workerCheckTransferCode(
      account: string,
      jid: BareJid,
      deviceId: number,
      signed: { content: string; signatureB64: string },
    ): Promise<boolean> {
      const args = { ...knownDevice(jid, deviceId), ...signed };
      return queue.perform(account.toLowerCase(), 'checkTransferCode', args);
    },

    workerGetPinnedIdentity: (account: string, jid: string, deviceId: number) =>
      queue.perform(account.toLowerCase(), 'getPinnedIdentity', { jid, deviceId }),

    workerGetPinnedIdentities: (account: string, jid: string) =>
      queue.perform(account.toLowerCase(), 'getPinnedIdentities', { jid }),
  };
}

export type WorkerClient = ReturnType<typeof createWorkerClient>;

/** The worker of this page. */
export const cryptoWorker = createWorkerClient();

/** Android and the desktop keep the keys themselves; a browser has to share them between tabs. */
function hasHostStore(): boolean {
  const { omemoLoad, omemoSave } = getBridge();
  return Boolean(omemoLoad && omemoSave);
}

function startCryptoWorker(): Worker {
  return new Worker(new URL('../worker/main.ts', import.meta.url), { type: 'module' });
}
