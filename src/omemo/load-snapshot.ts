import { getBridge } from '../bridge/bridge';
import {
  type OmemoSnapshot,
  revisionOf,
  sameIdentity,
  snapshotHasIdentity,
} from '../common/omemo-snapshot';
import { appLog } from '../platform/log';
import { readIndexedSnapshot, readLocalSnapshot, type StoredCopy } from './browser-copies';
import { KeysUnreadable } from './key-trouble';

/**
 * The newest copy of an account's key store, or an empty record where there has never been one. A
 * key store that exists but can't be read is an error, never a reason to make a new identity.
 */
export async function loadSnapshot(account: string): Promise<OmemoSnapshot> {
  return (await loadFromHost(account)) ?? (await loadFromBrowser(account)) ?? {};
}

/** Whether the host found something wrong in what is stored. What the system refuses may pass. */
export function isStoreRefusal(error: string): boolean {
  return error.startsWith('OMEMO_STORE_');
}

async function loadFromHost(account: string): Promise<OmemoSnapshot | null> {
  const { omemoLoad } = getBridge();
  if (!omemoLoad) return null;
  const loaded = await omemoLoad(account).catch((error) => {
    appLog.error('omemo', 'omemoLoad failed', { account, error });
    throw new KeysUnreadable('OMEMO durable store is unavailable', false);
  });
  if (!loaded.ok) {
    appLog.error('omemo', 'durable store refused', { account, error: loaded.error });
    const isDamaged = isStoreRefusal(loaded.error);
    const copy = isDamaged ? await takeWholeCopy(account) : null;
    if (copy) return copy;
    throw new KeysUnreadable('OMEMO durable store needs recovery', isDamaged);
  }
  const { snapshot, path } = loaded;
  if (!snapshot) return null;
  if (!snapshotHasIdentity(snapshot)) {
    appLog.error('omemo', 'durable store returned invalid state', { account });
    throw new KeysUnreadable('OMEMO durable store returned invalid state', true);
  }
  appLog.info('omemo', 'loaded durable file', { account, path, ...summaryOf(snapshot) });
  let local = readLocalSnapshot(account);
  // A phone's shell that didn't keep keys has been here in between. It left the whole copy elsewhere.
  if (isNewerCopy(local, snapshot) && local.state === 'identity') {
    local = await readIndexedSnapshot(account);
  }
  if (!isNewerCopy(local, snapshot) || local.state !== 'whole') return snapshot;
  appLog.warn('omemo', 'local snapshot newer than durable file – keeping it', {
    account,
    localSeq: revisionOf(local.snap),
    fileSeq: revisionOf(snapshot),
  });
  return local.snap;
}

/**
 * Every write goes to the page's own database first, so that has the keys as they were last. The
 * damaged file is kept aside.
 */
async function takeWholeCopy(account: string): Promise<OmemoSnapshot | null> {
  const copy = await readIndexedSnapshot(account);
  if (copy.state !== 'whole' || !(await getBridge().omemoSetAside?.(account))?.ok) return null;
  appLog.warn('omemo', 'damaged file replaced by the copy', { account, ...summaryOf(copy.snap) });
  return copy.snap;
}

function isNewerCopy(
  copy: StoredCopy,
  snapshot: OmemoSnapshot,
): copy is Extract<StoredCopy, { snap: OmemoSnapshot }> {
  return (
    'snap' in copy &&
    sameIdentity(copy.snap, snapshot) &&
    revisionOf(copy.snap) > revisionOf(snapshot)
  );
}

async function loadFromBrowser(account: string): Promise<OmemoSnapshot | null> {
  const indexed = await readIndexedSnapshot(account);
  const local = readLocalSnapshot(account);
  const states = { idb: indexed.state, ls: local.state };
  const snapshot = newestCopy(account, indexed, local);
  if (snapshot) {
    const details = { account, ...states, revision: revisionOf(snapshot), ...summaryOf(snapshot) };
    appLog.info('omemo', 'loaded browser snapshot', details);
    return snapshot;
  }
  // Keys in the database would have left their identity in the other place.
  if (/^(none|refused)$/.test(indexed.state) && local.state === 'none') {
    appLog.info('omemo', 'no prior OMEMO store - new identity will be created', { account });
    return null;
  }
  const failure = { account, ...states };
  appLog.error('omemo', 'хранилище ключей не прочиталось – новый ключ НЕ чеканим', failure);
  const isDamaged = hasAnswered(indexed) && hasAnswered(local);
  throw new KeysUnreadable('OMEMO store is unreadable', isDamaged);
}

function newestCopy(account: string, indexed: StoredCopy, local: StoredCopy): OmemoSnapshot | null {
  if (indexed.state === 'whole' && local.state === 'whole') {
    if (!sameIdentity(indexed.snap, local.snap)) {
      appLog.error('omemo', 'browser snapshots contain different identities', { account });
      throw new KeysUnreadable('OMEMO browser snapshots conflict', true);
    }
    const isLocalNewer = revisionOf(local.snap) > revisionOf(indexed.snap);
    return isLocalNewer ? local.snap : indexed.snap;
  }
  if (indexed.state === 'whole') return indexed.snap;
  if (local.state === 'whole') return local.snap;
  // The sessions may be back as soon as the database can be read again.
  return local.state === 'identity' && hasAnswered(indexed) ? local.snap : null;
}

function hasAnswered({ state }: StoredCopy): boolean {
  return state !== 'unreadable' && state !== 'refused';
}

function summaryOf(snapshot: OmemoSnapshot) {
  const { deviceId } = snapshot;
  return { keys: Object.keys(snapshot).length, deviceId, isDeviceIdMissing: !deviceId };
}
