import { beforeEach, expect, it, vi } from 'vitest';
import { createIndexedTable } from './indexed-table';
import { recordCopies, recordsCopied } from './record-copies';
import { restoreRecords } from './restore-records';
import { readStoredSettings, readUnmirrored } from './settings-storage';
import { storedText } from './stored-text';

const DATABASE = 'ruredazidar-settings';

beforeEach(async () => {
  await recordsCopied();
  localStorage.clear();
  await new Promise((resolve) => {
    indexedDB.deleteDatabase(DATABASE).onsuccess = resolve;
  });
});

/** What the browser had written to the disk when the computer died. */
function loseAllSince(onDisk: Record<string, string>): void {
  localStorage.clear();
  Object.assign(localStorage, onDisk);
}

it('puts back what was written and removed right before a crash, and nothing older', async () => {
  for (const key of ['changed', 'removed', 'untouched']) storedText.write(key, 'old');
  const onDisk = { ...localStorage };
  storedText.write('changed', 'new');
  storedText.write('removed', null);
  storedText.write('added', 'new');
  await recordsCopied();
  const atTheEnd = { ...localStorage };

  for (const _crash of ['first', 'second']) {
    loseAllSince(onDisk);
    await restoreRecords();
    expect({ ...localStorage }).toEqual(atTheEnd);
  }
  // A version that makes no copies has run in between.
  localStorage.setItem('changed', 'newer');
  await restoreRecords();
  expect(storedText.read('changed')).toBe('newer');
});

it('writes a flood of changes only a few times a second', async () => {
  const transactions = vi.spyOn(IDBDatabase.prototype, 'transaction');
  const startedAt = performance.now();
  for (let count = 0; count < 60; count++) {
    storedText.write('draft', `${count}`);
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  await recordsCopied();
  const seconds = (performance.now() - startedAt) / 1000;
  expect(transactions.mock.calls.length).toBeLessThan(3 + seconds * 4);
  transactions.mockRestore();
});

it('lets the application start when the database never answers', async () => {
  const holder = await new Promise<IDBDatabase>((resolve) => {
    const request = indexedDB.open(DATABASE);
    request.onsuccess = () => resolve(request.result);
  });
  // Waits for the holder, and whoever opens the database now waits for this.
  indexedDB.deleteDatabase(DATABASE);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  try {
    const restored = restoreRecords();
    await vi.advanceTimersByTimeAsync(5_000);
    expect(await Promise.race([restored, 'still waiting'])).toBeUndefined();
  } finally {
    vi.useRealTimers();
    holder.close();
  }
});

it('takes the newer of an earlier version’s two copies of the settings', async () => {
  const earlier = createIndexedTable<object>(DATABASE);
  const copy = { state: { motion: 'off' }, revision: 5, unmirrored: ['motion'] };
  for (const [revision, motion] of [
    [4, 'off'],
    [6, 'light'],
  ] as const) {
    const entry = { state: { motion: 'light' }, revision };
    localStorage.setItem('ruredazidar-settings', JSON.stringify(entry));
    await earlier.put('latest', copy);
    await restoreRecords();
    expect([readStoredSettings(), readUnmirrored()]).toEqual([{ motion }, ['motion']]);
    expect(await earlier.get('latest')).toBeUndefined();
  }
});

// The last one: what it begins only ends with the page.
it('brings everything back after a start on a full disk', async () => {
  storedText.write('names', 'old');
  storedText.write('waiting', 'old');
  storedText.write('waiting', null);
  await recordsCopied();

  localStorage.clear();
  const full = new DOMException('Encountered full disk', 'QuotaExceededError');
  const reading = vi.spyOn(recordCopies, 'entries').mockRejectedValueOnce(full);
  const startAgain = vi.fn();
  await restoreRecords(startAgain);
  reading.mockRestore();
  storedText.write('names', 'none');
  storedText.write('waiting', 'new');
  await vi.waitFor(() => expect(startAgain).toHaveBeenCalledOnce(), { timeout: 10_000 });
  await restoreRecords();
  expect(['names', 'waiting'].map(storedText.read)).toEqual(['old', 'new']);
});
