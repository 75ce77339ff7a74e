import { getBridge } from '../bridge/bridge';
import { nextTask } from '../common/breaks';
import { type OmemoSnapshot, revisionOf, snapshotHasIdentity } from '../common/omemo-snapshot';
import { appLog } from '../platform/log';
import {
  removeLocalSnapshot,
  removeOtherIdentity,
  setBrowserCopiesAside,
  writeIndexedSnapshot,
  writeLocalIdentity,
  writeLocalSnapshot,
} from './browser-copies';
import { KeysNotSaved, KeysUnreadable } from './key-trouble';
import { putKeysApart, withKeysApart } from './keys-apart';
import { isStoreRefusal, loadSnapshot } from './load-snapshot';

const QUIET_MS = 400;
const LONGEST_DELAY_MS = 3000;

interface PendingWrite {
  account: string;
  snapshot: OmemoSnapshot;
}

export type SnapshotStore = ReturnType<typeof createSnapshotStore>;

/** Keeps the key stores durable: one write after the other, each under a revision of its own. */
export function createSnapshotStore() {
  let pendingWrite: PendingWrite | null = null;
  let oldestPendingAt = 0;
  let flushTimer: ReturnType<typeof setTimeout> | undefined;
  let writeInFlight: Promise<void> | null = null;
  let watchesPage = false;
  const lastRevision = new Map<string, number>();

  /** The account's current snapshot; an empty record only where no place has ever held one. */
  async function loadDurableSnapshot(jid: string): Promise<OmemoSnapshot> {
    const account = jid.toLowerCase();
    const snapshot = await withKeysApart(account, await loadSnapshot(account));
    lastRevision.set(account, Math.max(lastRevision.get(account) ?? 0, revisionOf(snapshot)));
    return snapshot;
  }

  /** Keeps keys that can't be read where nobody looks for them, so that there can be others. */
  async function setKeysAside(jid: string): Promise<void> {
    const account = jid.toLowerCase();
    const answer = await getBridge().omemoSetAside?.(account);
    if (answer && !answer.ok) throw new Error(answer.error);
    await setBrowserCopiesAside(account);
    // What could not be written over them must not come back either.
    if (pendingWrite?.account === account) pendingWrite = null;
    appLog.marker('OMEMO_KEYS_SET_ASIDE', { account });
  }

  /** Writes a little later, together with what changes until then. */
  function persistDurable(jid: string, snapshot: OmemoSnapshot): void {
    const account = jid.toLowerCase();
    if (!snapshotHasIdentity(snapshot)) {
      const keys = Object.keys(snapshot).length;
      appLog.warn('omemo', 'refuse persist - missing identityKeyPair', { account, keys });
      throw new Error('OMEMO snapshot is missing a valid identity');
    }
    watchPage();
    pendingWrite = { account, snapshot };
    oldestPendingAt ||= Date.now();
    clearTimeout(flushTimer);
    const restMs = LONGEST_DELAY_MS - (Date.now() - oldestPendingAt);
    flushTimer = setTimeout(
      () => flushOr('scheduled snapshot flush failed'),
      Math.max(0, Math.min(QUIET_MS, restMs)),
    );
  }

  /** True when the payload keys in the record are stored apart from now on. */
  async function persistDurableNow(jid: string, snapshot: OmemoSnapshot): Promise<boolean> {
    const record = await putKeysApart(jid.toLowerCase(), snapshot);
    persistDurable(jid, record);
    await flushOmemoNow();
    return record !== snapshot;
  }

  async function flushOmemoNow(): Promise<void> {
    clearTimeout(flushTimer);
    while (writeInFlight) await writeInFlight;
    const write = pendingWrite;
    if (!write) return;
    pendingWrite = null;
    oldestPendingAt = 0;
    writeInFlight = writeDurableSnapshot(write).finally(() => {
      writeInFlight = null;
    });
    try {
      await writeInFlight;
    } catch (error) {
      if (!pendingWrite) {
        pendingWrite = write;
        oldestPendingAt = Date.now();
      }
      throw error;
    }
  }

  async function writeDurableSnapshot(write: PendingWrite): Promise<void> {
    const { account } = write;
    const snapshot = stampRevision(write);
    // Copying a large record takes its time, and each copy gets a task of its own for it.
    await nextTask();
    const isIndexed = await writeIndexedSnapshot(account, snapshot);
    const { omemoSave } = getBridge();
    if (omemoSave) {
      const saved = await omemoSave(account, snapshot).catch((error) => {
        return { ok: false as const, error: String(error) };
      });
      if (!saved.ok) {
        appLog.warn('omemo', 'omemoSave IPC failed', { account, error: saved.error });
        throw isStoreRefusal(saved.error)
          ? new KeysUnreadable('OMEMO durable store is unavailable', true)
          : new KeysNotSaved();
      }
      const { path, bytes } = saved;
      appLog.debug('omemo', 'disk save ok', { path, bytes, deviceId: snapshot.deviceId });
    } else if (!isIndexed) {
      if (!writeLocalSnapshot(account, snapshot)) throw new KeysNotSaved();
      if (await removeOtherIdentity(account, snapshot)) return;
      // Two identities side by side could never be read again.
      removeLocalSnapshot(account);
      throw new KeysNotSaved();
    }
    // What an emergency left behind is outdated now, unless another one came in the meantime.
    if (lastRevision.get(account) !== snapshot.__seq) return;
    if (omemoSave) removeLocalSnapshot(account);
    else writeLocalIdentity(account, snapshot);
  }

  /** A revision is given out once, also when its write fails. */
  function stampRevision({ account, snapshot }: PendingWrite): OmemoSnapshot {
    const revision = Math.max(lastRevision.get(account) ?? 0, revisionOf(snapshot)) + 1;
    lastRevision.set(account, revision);
    return { ...snapshot, __seq: revision };
  }

  function watchPage(): void {
    if (watchesPage) return;
    watchesPage = true;
    window.addEventListener('pagehide', saveInEmergency);
    window.addEventListener('beforeunload', saveInEmergency);
    document.addEventListener('visibilitychange', () => {
      if (document.hidden) flushOr('visibility snapshot flush failed');
    });
  }

  /** Only the local storage is done before the page is gone. */
  function saveInEmergency(): void {
    if (!pendingWrite) return;
    const { account } = pendingWrite;
    if (!writeLocalSnapshot(account, stampRevision(pendingWrite))) {
      appLog.warn('omemo', 'аварийная запись снимка не удалась', { account });
      return;
    }
    // The page may stay after all, and then only what is safe counts as written.
    pendingWrite = null;
    oldestPendingAt = 0;
  }

  function flushOr(failure: string): void {
    flushOmemoNow().catch((error) => appLog.error('omemo', failure, error));
  }

  return { loadDurableSnapshot, setKeysAside, persistDurable, persistDurableNow, flushOmemoNow };
}
