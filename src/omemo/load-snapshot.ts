import { getBridge } from '../bridge/bridge';
import {
  type OmemoSnapshot,
  revisionOf,
  sameIdentity,
  snapshotHasIdentity,
} from '../common/omemo-snapshot';
import { appLog } from '../platform/log';
import { readIndexedSnapshot, readLocalSnapshot } from './browser-copies';

/**
 * The newest copy of an account's key store, or an empty record where there has never been one. A
 * key store that exists but can't be read is an error, never a reason to make a new identity.
 */
export async function loadSnapshot(account: string): Promise<OmemoSnapshot> {
  return (await loadFromHost(account)) ?? (await loadFromBrowser(account)) ?? {};
}

async function loadFromHost(account: string): Promise<OmemoSnapshot | null> {
  const { omemoLoad } = getBridge();
  if (!omemoLoad) return null;
  const loaded = await omemoLoad(account).catch((error) => {
    appLog.error('omemo', 'omemoLoad failed', { account, error });
    throw new Error('OMEMO durable store is unavailable');
  });
  if (!loaded.ok) {
    appLog.error('omemo', 'durable store refused', { account, error: loaded.error });
    throw new Error('OMEMO durable store needs recovery');
  }
  const { snapshot, path } = loaded;
  if (!snapshot) return null;
  if (!snapshotHasIdentity(snapshot)) {
    appLog.error('omemo', 'durable store returned invalid state', { account });
    throw new Error('OMEMO durable store returned invalid state');
  }
  appLog.info('omemo', 'loaded durable file', { account, path, ...summaryOf(snapshot) });
  const local = readLocalSnapshot(account).snap;
  if (!local || !sameIdentity(local, snapshot) || revisionOf(local) <= revisionOf(snapshot)) {
    return snapshot;
  }
  appLog.warn('omemo', 'local snapshot newer than durable file – keeping it', {
    account,
    localSeq: revisionOf(local),
    fileSeq: revisionOf(snapshot),
  });
  return local;
}

async function loadFromBrowser(account: string): Promise<OmemoSnapshot | null> {
  const indexed = await readIndexedSnapshot(account);
  const local = readLocalSnapshot(account);
  if (indexed.snap && local.snap && !sameIdentity(indexed.snap, local.snap)) {
    appLog.error('omemo', 'browser snapshots contain different identities', { account });
    throw new Error('OMEMO browser snapshots conflict');
  }
  const idbSeq = revisionOf(indexed.snap ?? {});
  const lsSeq = revisionOf(local.snap ?? {});
  const isIndexedNewer = indexed.snap && (!local.snap || idbSeq >= lsSeq);
  const snapshot = isIndexedNewer ? indexed.snap : local.snap;
  if (snapshot) {
    const source = isIndexedNewer ? 'idb' : 'ls';
    const details = { account, source, idbSeq, lsSeq, ...summaryOf(snapshot) };
    appLog.info('omemo', 'loaded browser snapshot', details);
    return snapshot;
  }
  if (indexed.failed || local.failed) {
    const failures = { account, idbFailed: indexed.failed, lsFailed: local.failed };
    appLog.error('omemo', 'хранилище ключей не прочиталось – новый ключ НЕ чеканим', failures);
    throw new Error('OMEMO store is unreadable');
  }
  appLog.info('omemo', 'no prior OMEMO store - new identity will be created', { account });
  return null;
}

function summaryOf(snapshot: OmemoSnapshot) {
  const { deviceId } = snapshot;
  return { keys: Object.keys(snapshot).length, deviceId, isDeviceIdMissing: !deviceId };
}
