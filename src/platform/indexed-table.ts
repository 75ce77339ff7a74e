import { createMemoryTable } from './memory-storage';
import { isStorageRefused, noteFullStorage, noteRefusedDatabase } from './page-storage';

/** One table of an indexed database, for values too large for the key-value storage. */
export interface IndexedTable<T> {
  get(key: string): Promise<T | undefined>;
  entries(): Promise<Map<string, T>>;
  put(key: string, value: T): Promise<void>;
  /** All of them or, when it fails, none. */
  putAll(values: ReadonlyMap<string, T>): Promise<void>;
  delete(...keys: string[]): Promise<void>;
}

/** The browser gives this page no database, now or later. Other failures may pass. */
export class DatabaseRefused extends Error {}

/**
 * The database is opened at the first use. Every operation fails where the browser has none. `onFull`
 * gets what may be a lack of space.
 */
export function createIndexedTable<T>(
  databaseName: string,
  tableName = 'values',
  onFull = noteFullStorage,
): IndexedTable<T> {
  if (isStorageRefused) return createMemoryTable();
  let opening: Promise<IDBDatabase> | null = null;

  function database(): Promise<IDBDatabase> {
    opening ??= openDatabase(databaseName, tableName, () => {
      opening = null;
    });
    // A failed opening may succeed the next time, for instance once there is space again.
    opening.catch((error) => {
      opening = null;
      onFull(error);
    });
    return opening;
  }

  async function write(change: (table: IDBObjectStore) => void): Promise<void> {
    // What is reported as written has to survive a power cut.
    const strict: IDBTransactionOptions = { durability: 'strict' };
    const transaction = (await database()).transaction(tableName, 'readwrite', strict);
    const done = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => {
        onFull(transaction.error);
        reject(transaction.error ?? new Error('write aborted'));
      };
    });
    change(transaction.objectStore(tableName));
    await done;
  }

  return {
    async get(key) {
      const table = (await database()).transaction(tableName).objectStore(tableName);
      return answerOf<T | undefined>(table.get(key));
    },
    async entries() {
      const table = (await database()).transaction(tableName).objectStore(tableName);
      const [keys, values] = await Promise.all([
        answerOf(table.getAllKeys()),
        answerOf<T[]>(table.getAll()),
      ]);
      return new Map(values.map((value, at) => [String(keys[at]), value]));
    },
    put: (key, value) => write((table) => table.put(value, key)),
    putAll: (values) =>
      write((table) => {
        for (const [key, value] of values) table.put(value, key);
      }),
    delete: (...keys) =>
      write((table) => {
        for (const key of keys) table.delete(key);
      }),
  };
}

async function openDatabase(
  name: string,
  tableName: string,
  onClosed: () => void,
): Promise<IDBDatabase> {
  const database = await requestDatabase(name, tableName).catch((error) => {
    if (!/^(Security|InvalidState)Error$/.test(error?.name)) throw error;
    noteRefusedDatabase();
    throw new DatabaseRefused(String(error));
  });
  database.onclose = onClosed;
  // Another tab with a newer version must not wait for this one.
  database.onversionchange = () => {
    database.close();
    onClosed();
  };
  return database;
}

async function requestDatabase(name: string, tableName: string): Promise<IDBDatabase> {
  const request = indexedDB.open(name, 1);
  request.onupgradeneeded = () => request.result.createObjectStore(tableName);
  return answerOf(request);
}

function answerOf<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('request failed'));
  });
}
