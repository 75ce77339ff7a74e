/*
 * Runs the snapshot store against a substitute host, the local storage and the browser's database,
 * and checks which copy a load takes and when a write happens. Most tests plant copies or write
 * through one store, then load through a newly created one, which knows nothing but what was
 * stored, as after a reload. Snapshots come from one helper as a pair of numbers, the keys and the
 * revision, so that an expected result shows both whose keys won and how new they are.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { createIndexedTable } from '../platform/indexed-table';
import { ACCOUNT_KEY_PREFIX, readLocalSnapshot, writeIndexedSnapshot } from './browser-copies';
import { createSnapshotStore } from './snapshot-store';
import { installHostStore, removeHostStore } from './testing/host-store';

let accounts = 0;
/**
 * The clean-up after a test leaves the browser's own storage alone, so each test and each case
 * takes an address that nobody has written under.
 */
const newAccount = () => `user${++accounts}@household.test`;

afterEach(() => {
  vi.useRealTimers();
  removeHostStore();
});

describe('which copy wins', () => {
  // Pairs are keys and revision: [1, 5] against [1, 7] is one identity at two ages, [1, 5] against
  // [2, 9] two identities. The text in `fails` needs to be just a part of the error's message.
  const cases = [
    { name: 'a newer local copy of the same keys', host: [1, 5], local: [1, 7], wins: [1, 7] },
    { name: 'the host before other keys', host: [1, 5], local: [2, 9], wins: [1, 5] },
    { name: 'the indexed copy at one revision', indexed: [1, 4], local: [1, 4], wins: [1, 4] },
    { name: 'the local copy where it is newer', indexed: [1, 4], local: [1, 5], wins: [1, 5] },
    { name: 'no other keys in the browser', indexed: [1, 4], local: [2, 4], fails: 'conflict' },
    { name: 'nothing over a damaged copy', local: 'not JSON', fails: 'unreadable' },
    { name: 'an empty record where nothing was ever stored', wins: null },
  ] as const;

  it.each(cases)('takes $name', async (copies) => {
    const account = newAccount();
    // The cases differ in their fields; spreading them over the typed empty one lets all five be
    // read from any case.
    const { host, local, indexed, wins, fails } = { ...emptyCase, ...copies };
    if (host) installHostStore().files.set(account, makeSnapshot(host));
    if (indexed) await writeIndexedSnapshot(account, makeSnapshot(indexed));
    if (local) {
      const text = typeof local === 'string' ? local : JSON.stringify(makeSnapshot(local));
      localStorage.setItem(ACCOUNT_KEY_PREFIX + account, text);
    }
    // The copies lie under the address in lower case, so this finds them only because the store
    // lowers what it is given.
    const loading = createSnapshotStore().loadDurableSnapshot(account.toUpperCase());
    if (fails) await expect(loading).rejects.toThrow(fails);
    else expect(await loading).toEqual(wins ? makeSnapshot(wins) : {});
  });

  it('never takes a refusal of the host for an empty store', async () => {
    const account = newAccount();
    localStorage.setItem(ACCOUNT_KEY_PREFIX + account, JSON.stringify(makeSnapshot([1, 3])));
    installSubstitutes({ omemoLoad: async () => ({ ok: false, snapshot: null, error: 'torn' }) });
    const loading = createSnapshotStore().loadDurableSnapshot(account);
    await expect(loading).rejects.toThrow('OMEMO durable store needs recovery');
  });
});

it('writes a run of changes once, and never later than three seconds', async () => {
  const host = installHostStore();
  const store = createSnapshotStore();
  const account = newAccount();
  // The store measures its longest delay with `Date.now()`, so the date has to move along with the
  // timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  for (let change = 0; change < 3; change++) {
    store.persistDurable(account, makeSnapshot([1, 0]));
    vi.advanceTimersByTime(100);
  }
  // The changes came at 0, 100 and 200 ms and the clock is at 300. The last one moved the write to
  // 200 + 400 = 600, so 599 is still too early.
  vi.advanceTimersByTime(299);
  expect(host.saves).toHaveLength(0);
  vi.advanceTimersByTime(1);
  await vi.waitFor(() => expect(host.saves).toHaveLength(1));

  // Changes 300 ms apart never leave 400 ms of quiet. The tenth, at 2700, has just 300 of the 3000
  // left, so the write starts at 3000; the eleventh begins a new wait that isn't over here.
  for (let change = 0; change < 11; change++) {
    store.persistDurable(account, makeSnapshot([1, 0]));
    vi.advanceTimersByTime(300);
  }
  await vi.waitFor(() => expect(host.saves).toHaveLength(2));
  expect(host.saves.map(({ snapshot }) => snapshot.__seq)).toEqual([1, 2]);
});

it('saves what no place has taken yet when the page goes away', async () => {
  const host = installHostStore();
  const account = newAccount();
  const store = createSnapshotStore();
  await store.persistDurableNow(account, makeSnapshot([1, 0]));
  host.failures = 1;
  const change = { ...makeSnapshot([1, 0]), nextPreKeyId: 30 };
  await expect(store.persistDurableNow(account, change)).rejects.toThrow('unavailable');
  expect(host.files.get(account)?.__seq).toBe(1);

  // The failed write has used up revision 2 and is pending again without a timer. This event
  // stamps it with 3 and puts it into the local storage, where it is newer than the host's 1.
  window.dispatchEvent(new Event('pagehide'));
  const nextStart = createSnapshotStore();
  const loaded = await nextStart.loadDurableSnapshot(account);
  expect(loaded).toEqual({ ...change, __seq: 3 });
  await nextStart.persistDurableNow(account, loaded);
  expect(host.files.get(account)).toEqual({ ...change, __seq: 4 });
  expect(readLocalSnapshot(account).state).toBe('none');
});

it('keeps keys in a browser too, but no record without them', async () => {
  const account = newAccount();
  const snapshot = { ...makeSnapshot([1, 0]), 'session:papa@home.1': '[]', keycache: { a: 'b' } };
  await createSnapshotStore().persistDurableNow(account, snapshot);
  const load = () => createSnapshotStore().loadDurableSnapshot(account);
  expect(await load()).toEqual({ ...snapshot, __seq: 1 });
  // The second copy is no match for the database, however old that is, and can't replace it.
  await writeIndexedSnapshot(account, { ...snapshot, __seq: 0 });
  // Revision 0 shows that this is the database's record, although the local copy is at 1.
  expect(await load()).toEqual(snapshot);
  const unreadable = vi.spyOn(IDBObjectStore.prototype, 'get').mockImplementation(() => {
    throw new DOMException('', 'UnknownError');
  });
  // A read that fails says nothing about the keys, so it must not count as damage, for which
  // start-up offers new keys sooner.
  await expect(load()).rejects.toMatchObject({ isDamaged: false });
  unreadable.mockRestore();
  await createIndexedTable('ruredazidar-omemo', 'snap').delete(account);
  // What is left is the local copy, which holds the identity but neither the session nor the key
  // cache.
  expect(await load()).toEqual(makeSnapshot([1, 1]));

  const noIdentity = createSnapshotStore().persistDurableNow(account, { deviceId: 1 });
  await expect(noIdentity).rejects.toThrow('missing a valid identity');
});

it('keeps keys in the smaller storage of a browser that refuses its database', async () => {
  // Whoever has it open lets go of it.
  const deletion = indexedDB.deleteDatabase('ruredazidar-omemo');
  await new Promise((resolve) => deletion.addEventListener('success', resolve));
  const open = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
    throw new DOMException('', 'SecurityError');
  });
  const account = newAccount();
  const store = createSnapshotStore();
  // A database that can't even be opened counts as a place without keys, unlike the failed read in
  // the test before.
  expect(await store.loadDurableSnapshot(account)).toEqual({});
  await store.persistDurableNow(account, makeSnapshot([1, 0]));
  expect(await createSnapshotStore().loadDurableSnapshot(account)).toEqual(makeSnapshot([1, 1]));
  expect(open).toHaveBeenCalled();
  open.mockRestore();
});

it('makes room for other keys only where the user gives the old ones up, and keeps those', async () => {
  const account = newAccount();
  localStorage.setItem(ACCOUNT_KEY_PREFIX + account, 'not JSON');
  const store = createSnapshotStore();
  await expect(store.loadDurableSnapshot(account)).rejects.toMatchObject({ isDamaged: true });
  await store.setKeysAside(account);
  expect(await store.loadDurableSnapshot(account)).toEqual({});
  const kept = Object.keys(localStorage).filter((key) => key.includes(`${account} aside`));
  expect(kept.map((key) => localStorage.getItem(key))).toEqual(['not JSON']);
});

const emptyCase: {
  host?: Copy;
  local?: Copy | string;
  indexed?: Copy;
  wins?: Copy | null;
  fails?: string;
} = {};

type Copy = readonly [keys: number, revision: number];

function makeSnapshot([keys, revision]: Copy): OmemoSnapshot {
  // `btoa` takes no character above 255, which limits the number for the keys.
  const privKey = btoa(String.fromCharCode(keys).repeat(32));
  const pubKey = btoa(`\x05${String.fromCharCode(keys).repeat(32)}`);
  return { identityKeyPair: { pubKey, privKey }, deviceId: keys, __seq: revision };
}
