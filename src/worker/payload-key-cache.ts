import { type KeptKeyRef, OF_CONTROL, OF_MOMENT } from '../common/crypto-requests';
import type { OmemoSnapshot } from '../common/omemo-snapshot';
import { isRecord } from '../common/record';
import type { WorkerKeyStore } from './key-store';
import { SignalError } from './signal/errors';

/** With its key at hand a message opens again after a restart, without touching its session. */
export const MAX_CACHED_KEYS = 8000;
/** A place is told every few seconds, and would push out the keys of all texts within days. */
export const MAX_KEYS_OF_MOMENTS = 1000;

/** A server could otherwise say an old message again, and it would pass for a new one. */
export function getCachedPayloadKey(
  store: WorkerKeyStore,
  { hash, messageId }: KeptKeyRef,
): string | null {
  const key = textIn(store.get('keycache'), hash);
  const knownId = textIn(store.get('keycacheIds'), hash);
  // Older versions have kept the keys of controls like those of texts.
  const isSame = messageId === knownId || messageId === `${knownId}${OF_CONTROL}`;
  if (key !== null && knownId !== null && !isSame) {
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
  const tooMany = order.length - MAX_CACHED_KEYS;
  if (tooMany <= 0) return;
  const ofMoments = order.filter((other) => ids[other] === OF_MOMENT);
  // Half of them at once, because looking for them takes time.
  const superfluous =
    ofMoments.length > MAX_KEYS_OF_MOMENTS
      ? ofMoments.slice(0, MAX_KEYS_OF_MOMENTS / 2)
      : order.slice(0, tooMany);
  for (const old of superfluous) {
    order.splice(order.indexOf(old), 1);
    delete cache[old];
    delete ids[old];
    store.keysTogether.delete(old);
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
