import { type OmemoSnapshot, sameIdentity, snapshotHasIdentity } from '../common/omemo-snapshot';
import { createIndexedTable, DatabaseRefused } from '../platform/indexed-table';
import { appLog } from '../platform/log';
import { isStorageRefused } from '../platform/page-storage';

/** Also the name of an account's lock. */
export const ACCOUNT_KEY_PREFIX = 'ruredazidar-omemo:';

const snapshots = createIndexedTable<unknown>('ruredazidar-omemo', 'snap');

/** No address has a blank in it. */
const payloadKeysOf = (account: string) => `${account} payload-keys`;

export type StoredCopy =
  | { state: 'none' }
  | { state: 'whole'; snap: OmemoSnapshot }
  /** Without sessions: better than none at all, and worse than any other. */
  | { state: 'identity'; snap: OmemoSnapshot }
  | { state: 'damaged' }
  /** Nobody knows what is there. */
  | { state: 'unreadable' }
  /** This browser keeps nothing there. */
  | { state: 'refused' };

export function readLocalSnapshot(account: string): StoredCopy {
  let text: string | null;
  try {
    text = localStorage.getItem(ACCOUNT_KEY_PREFIX + account);
  } catch (error) {
    appLog.error('omemo', 'LS read failed', { account, error });
    return { state: 'unreadable' };
  }
  if (text === null) return { state: 'none' };
  try {
    return checked(JSON.parse(text));
  } catch (error) {
    appLog.error('omemo', 'LS snapshot is not readable JSON', { account, error });
    return { state: 'damaged' };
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

/** A few kilobytes, so that a lost database costs the sessions and not the identity. */
export function writeLocalIdentity(account: string, snapshot: OmemoSnapshot): void {
  const small = Object.entries(snapshot).filter(([key]) => !/^(session:|keycache)/.test(key));
  const identity = { ...Object.fromEntries(small), isIdentityOnly: true };
  // What stands there may be the copy of another identity, whose place this one has taken.
  if (!writeLocalSnapshot(account, identity)) removeLocalSnapshot(account);
}

export function removeLocalSnapshot(account: string): void {
  try {
    localStorage.removeItem(ACCOUNT_KEY_PREFIX + account);
  } catch {
    // An old copy does no harm: every reader compares revisions.
  }
}

export async function readIndexedSnapshot(account: string): Promise<StoredCopy> {
  if (typeof indexedDB === 'undefined') return { state: 'none' };
  try {
    const record = await snapshots.get(account);
    return record === undefined ? { state: 'none' } : checked(record);
  } catch (error) {
    appLog.error('omemo', 'IDB read failed', { account, error });
    return { state: error instanceof DatabaseRefused ? 'refused' : 'unreadable' };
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

export const readPayloadKeys = (account: string) => snapshots.get(payloadKeysOf(account));

export async function writePayloadKeys(account: string, keys: object): Promise<boolean> {
  // What ends with the page is no place for what a host would then leave out.
  if (typeof indexedDB === 'undefined' || isStorageRefused) return false;
  try {
    await snapshots.put(payloadKeysOf(account), keys);
    return true;
  } catch (error) {
    appLog.warn('omemo', 'payload keys not stored apart', { account, error });
    return false;
  }
}

/** After a restore the database may still have the keys from before; false when it keeps them. */
export async function removeOtherIdentity(
  account: string,
  snapshot: OmemoSnapshot,
): Promise<boolean> {
  const stored = await readIndexedSnapshot(account);
  if (stored.state !== 'whole' || sameIdentity(stored.snap, snapshot)) return true;
  try {
    await snapshots.delete(account);
    return true;
  } catch (error) {
    appLog.error('omemo', 'keys from before a restore not deleted', { account, error });
    return false;
  }
}

/** Keeps both copies under names that nobody reads, and so makes room for other keys. */
export async function setBrowserCopiesAside(account: string): Promise<void> {
  const aside = `${account} aside ${new Date().toISOString()}`;
  const text = localStorage.getItem(ACCOUNT_KEY_PREFIX + account);
  if (text !== null) localStorage.setItem(ACCOUNT_KEY_PREFIX + aside, text);
  for (const [name, asideName] of [
    [payloadKeysOf(account), payloadKeysOf(aside)],
    [account, aside],
  ] as const) {
    const record = await snapshots.get(name);
    if (record !== undefined) await snapshots.put(asideName, record);
    await snapshots.delete(name);
  }
  removeLocalSnapshot(account);
}

function checked(record: unknown): StoredCopy {
  if (!snapshotHasIdentity(record)) return { state: 'damaged' };
  const { isIdentityOnly, ...snap } = record;
  return { state: isIdentityOnly ? 'identity' : 'whole', snap };
}
