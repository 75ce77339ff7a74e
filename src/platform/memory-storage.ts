import type { IndexedTable } from './indexed-table';

/** Takes the place of the browser's key-value storage until the page is closed. */
export class MemoryStorage {
  readonly #texts = new Map<string, string>();

  get length(): number {
    return this.#texts.size;
  }

  key(at: number): string | null {
    return [...this.#texts.keys()][at] ?? null;
  }

  getItem(key: string): string | null {
    return this.#texts.get(key) ?? null;
  }

  setItem(key: string, text: string): void {
    this.#texts.set(key, String(text));
  }

  removeItem(key: string): void {
    this.#texts.delete(key);
  }

  clear(): void {
    this.#texts.clear();
  }
}

/** Copies what it gets and gives, as a database does. */
export function createMemoryTable<T>(): IndexedTable<T> {
  const values = new Map<string, T>();
  return {
    get: async (key) => structuredClone(values.get(key)),
    entries: async () => structuredClone(values),
    async put(key, value) {
      values.set(key, structuredClone(value));
    },
    async putAll(changes) {
      for (const [key, value] of structuredClone(changes)) values.set(key, value);
    },
    async delete(...keys) {
      for (const key of keys) values.delete(key);
    },
  };
}
