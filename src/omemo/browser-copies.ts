import { type OmemoSnapshot, snapshotHasIdentity } from '../common/omemo-snapshot';
import { createIndexedTable } from '../platform/indexed-table';
import { appLog } from '../platform/log';

/** Also the name of an account's lock. */
export const ACCOUNT_KEY_PREFIX = 'ruredazidar-omemo:';

const snapshots = createIndexedTable<unknown>('ruredazidar-omemo', 'snap');

/** `failed` tells a damaged or unreadable copy from none at all. */
export interface StoredCopy {
  snap: OmemoSnapshot | null;
  failed: boolean;
}

const NONE: StoredCopy = { snap: null, failed: false };
const FAILED: StoredCopy = { snap: null, failed: true };

export function readLocalSnapshot(account: string): StoredCopy {
  let text: string | null;
  try {
    text = localStorage.getItem(ACCOUNT_KEY_PREFIX + account);
  } catch (error) {
    appLog.error('omemo', 'LS read failed', { account, error });
    return FAILED;
  }
  if (text === null) return NONE;
  try {
    return checked(JSON.parse(text));
  } catch (error) {
    appLog.error('omemo', 'LS snapshot is not readable JSON', { account, error });
    return FAILED;
  }
}

/** Blocks the page for as long as the record is large: a copy for trouble, not for every change. */
export function writeLocalSnapshot(account: string, snapshot: OmemoSnapshot): boolean {
  if (!snapshotHasIdentity(snapshot)) {
    appLog.warn('omemo', 'skip LS save - no identity in snapshot', { account });
    return false;
  }
  try {
    localStorage.setItem(ACCOUNT_KEY_PREFIX + account, JSON.stringify(snapshot));
    return true;
  } catch (error) {
    appLog.warn('omemo', 'persist LS snapshot failed', { account, error });
    return false;
  }
}

export function removeLocalSnapshot(account: string): void {
  try {
    localStorage.removeItem(ACCOUNT_KEY_PREFIX + account);
  } catch {
    // An old copy does no harm: every reader compares revisions.
  }
}

export async function readIndexedSnapshot(account: string): Promise<StoredCopy> {
  if (typeof indexedDB === 'undefined') return NONE;
  try {
    const record = await snapshots.get(account);
    return record === undefined ? NONE : checked(record);
  } catch (error) {
    appLog.error('omemo', 'IDB read failed', { account, error });
    return FAILED;
  }
}

export async function writeIndexedSnapshot(
  account: string,
  snapshot: OmemoSnapshot,
): Promise<boolean> {
  if (!snapshotHasIdentity(snapshot) || typeof indexedDB === 'undefined') return false;
  try {
    await snapshots.put(account, snapshot);
    return true;
  } catch (error) {
    appLog.warn('omemo', 'persist IDB snapshot failed', { account, error });
    return false;
  }
}

function checked(record: unknown): StoredCopy {
  return snapshotHasIdentity(record) ? { snap: record, failed: false } : FAILED;
}
