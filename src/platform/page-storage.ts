import { create } from 'zustand';
import { MemoryStorage } from './memory-storage';

export type StorageTrouble = 'refused' | 'files refused' | 'full';

/** Why the browser doesn't keep this page's data; null as long as it does. */
export const useStorageTrouble = create<{ trouble: StorageTrouble | null }>()(() => ({
  trouble: null,
}));

/**
 * Some people forbid their browser to store anything. The page then keeps everything in its memory
 * until it is closed: a messenger that forgets is better than none.
 */
export const isStorageRefused = refusesStorage();

if (isStorageRefused) {
  for (const name of ['localStorage', 'sessionStorage']) {
    Object.defineProperty(window, name, { value: new MemoryStorage() });
  }
  useStorageTrouble.setState({ trouble: 'refused' });
}

/** There may be space again later, and what is stored can still be read. */
export function noteFullStorage(error: unknown): void {
  if (error instanceof DOMException && error.name === 'QuotaExceededError') noteTrouble('full');
}

export function noteRefusedDatabase(): void {
  noteTrouble('files refused');
}

/** The first one is enough to know about. */
function noteTrouble(trouble: StorageTrouble): void {
  if (!useStorageTrouble.getState().trouble) useStorageTrouble.setState({ trouble });
}

function refusesStorage(): boolean {
  try {
    // A page inside another application may have none at all.
    return !window.localStorage;
  } catch {
    return true;
  }
}
