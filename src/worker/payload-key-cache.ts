import { isRecord } from '../common/record';
import type { WorkerKeyStore } from './key-store';

/** With its key at hand a message opens again after a restart, without touching its session. */
export const MAX_CACHED_KEYS = 8000;

export function getCachedPayloadKey(store: WorkerKeyStore, hash: string): string | null {
  const cache = store.get('keycache');
  const key = isRecord(cache) && Object.hasOwn(cache, hash) ? cache[hash] : null;
  return typeof key === 'string' ? key : null;
}

/**
 * Changes the cache in place, because copying thousands of keys would cost more than the message.
 * Nothing takes that back, so it has to be the last step of an operation.
 */
export function putCachedPayloadKey(store: WorkerKeyStore, hash: string, keyB64: string): void {
  const { cache, order } = ensureCache(store);
  if (!Object.hasOwn(cache, hash)) order.push(hash);
  cache[hash] = keyB64;
  while (order.length > MAX_CACHED_KEYS) delete cache[String(order.shift())];
}

function ensureCache(store: WorkerKeyStore) {
  const cache = store.get('keycache');
  const order = store.get('keycacheOrder');
  if (isRecord(cache) && Array.isArray(order)) return { cache, order };
  const fresh = { cache: isRecord(cache) ? cache : {}, order: Array.isArray(order) ? order : [] };
  store.put('keycache', fresh.cache);
  store.put('keycacheOrder', fresh.order);
  return fresh;
}
