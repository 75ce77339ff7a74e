import { noteFullStorage } from './page-storage';
import { copyRecord } from './record-copies';

/**
 * The client's key-value storage. It may be missing, full or forbidden, and none of that may stop
 * a chat: a failed read answers null, a failed write false. What was written survives a crash.
 */
export interface TextStorage {
  read(key: string): string | null;
  /** null removes the key. What may be late can be the older value again after a crash. */
  write(key: string, text: string | null, mayBeLate?: boolean): boolean;
}

export const storedText: TextStorage = {
  read(key) {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },

  write(key, text, mayBeLate = false) {
    try {
      if (localStorage.getItem(key) === text) return true;
      if (text === null) localStorage.removeItem(key);
      else localStorage.setItem(key, text);
      if (!mayBeLate) copyRecord(key, text);
      return true;
    } catch (error) {
      noteFullStorage(error);
      return false;
    }
  },
};

/** Calls back after another tab has changed the record, so that this one doesn't undo it. */
export function followRecord(key: string, take: () => void): void {
  addEventListener('storage', (event) => {
    if (event.key === key) take();
  });
}

/** The stored JSON value, or undefined when there is none or it can't be read. */
export function readStoredJson(storage: TextStorage, key: string): unknown {
  return parseJson(storage.read(key));
}

/** undefined for a text that is missing or damaged. */
export function parseJson(text: string | null): unknown {
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
