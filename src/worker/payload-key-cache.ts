import type { KeptKeyRef } from '../common/crypto-requests';
import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { isRecord } from '../common/record';
import type { WorkerKeyStore } from './key-store';
import { SignalError } from './signal/errors';

/** With its key at hand a message opens again after a restart, without touching its session. */
export const MAX_CACHED_KEYS = 8000;

/** A server could otherwise say an old message again, and it would pass for a new one. */
export function getCachedPayloadKey(
  store: WorkerKeyStore,
  { hash, messageId }: KeptKeyRef,
): string | null {
  const key = textIn(store.get('keycache'), hash);
  const knownId = textIn(store.get('keycacheIds'), hash);
  if (key !== null && knownId !== null && knownId !== messageId) {
    throw new SignalError('RepeatedMessage', 'The key belongs to another message');
  }
  return key;
}

/**
 * Changes the cache in place, because copying thousands of keys would cost more than the message.
 * Nothing takes that back, so it has to be the last step of an operation.
 */
export function putCachedPayloadKey(
  store: WorkerKeyStore,
  { hash, messageId }: KeptKeyRef,
  keyB64: string,
): void {
  const cache = inPlace(store, 'keycache');
  const ids = inPlace(store, 'keycacheIds');
  const order = orderIn(store);
  if (!Object.hasOwn(cache, hash)) order.push(hash);
  store.keysTogether.add(hash);
  cache[hash] = keyB64;
  if (messageId !== undefined) ids[hash] = messageId;
  while (order.length > MAX_CACHED_KEYS) {
    const oldest = String(order.shift());
    delete cache[oldest];
    delete ids[oldest];
    store.keysTogether.delete(oldest);
  }
}

/** What a change has to write: thousands of keys would take longer than the message. */
export function recordOfChange(store: WorkerKeyStore): OmemoSnapshot {
  const snapshot = store.dumpSnapshot();
  const { keycache, keycacheIds, keycacheOrder } = snapshot;
  const together = [...store.keysTogether];
  const hasOthers = Array.isArray(keycacheOrder) && keycacheOrder.length > together.length;
  if (!hasOthers) return snapshot;
  return {
    ...snapshot,
    keycache: only(together, keycache),
    keycacheIds: only(together, keycacheIds),
    keycacheOrder: together,
    hasKeysApart: true,
  };
}

function only(hashes: readonly string[], record: unknown): Record<string, string> {
  return Object.fromEntries(
    hashes.flatMap((hash) => {
      const text = textIn(record, hash);
      return text === null ? [] : [[hash, text]];
    }),
  );
}

function textIn(record: unknown, hash: string): string | null {
  const text = isRecord(record) && Object.hasOwn(record, hash) ? record[hash] : null;
  return typeof text === 'string' ? text : null;
}

function inPlace(store: WorkerKeyStore, name: 'keycache' | 'keycacheIds'): Record<string, unknown> {
  const record = store.get(name);
  if (isRecord(record)) return record;
  const fresh = {};
  store.put(name, fresh);
  return fresh;
}

function orderIn(store: WorkerKeyStore): string[] {
  const order = store.get('keycacheOrder');
  if (Array.isArray(order)) return order;
  const fresh: string[] = [];
  store.put('keycacheOrder', fresh);
  return fresh;
}
