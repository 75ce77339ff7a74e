/*
 * Keeps a map from room and message id to nicks in memory and mirrors it to storage as one JSON
 * record. The map is filled from storage once, at creation, and lookups then go to memory alone.
 * Changes by `remember` and `forgetRoom` schedule one shared delayed write, which trims the map
 * first, so it can exceed its limits between writes.
 */
import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { createDelayedWrite } from '../platform/delayed-write';
import { appLog } from '../platform/log';
import { readStoredJson, storedText, type TextStorage } from '../platform/stored-text';

const STORAGE_KEY = 'ruredazidar-readby';
const KEYS_MAX = 4000;
/** All ids and names together: other records need the storage too. */
const MAX_LENGTH = 500_000;
const WRITE_DELAY_MS = 400;

/**
 * Who has read which room message. A marker often comes before its message is loaded, so the
 * readers are kept under every id that may name it, also over a restart.
 */
export interface ReaderCache {
  remember(room: string, ids: readonly string[], nick: string): void;
  readers(room: string, ids: readonly string[]): string[];
  forgetRoom(room: string): void;
}

export function createReaderCache(storage: TextStorage = storedText): ReaderCache {
  // Keys stand in the order in which they came, the oldest first.
  const nicksByKey = readCache(readStoredJson(storage, STORAGE_KEY));
  const writing = createDelayedWrite(() => {
    dropOldest(nicksByKey);
    const record = { by: Object.fromEntries(nicksByKey), order: [...nicksByKey.keys()] };
    // A failed write loses nothing in memory: the next change writes the whole map again.
    if (!storage.write(STORAGE_KEY, JSON.stringify(record))) {
      appLog.warn('msg', 'readby persist failed', { keys: nicksByKey.size });
    }
  }, WRITE_DELAY_MS);

  return {
    remember(room, ids, nick) {
      if (!room || !nick) return;
      let changed = false;
      for (const id of ids) {
        const key = keyOf(room, id);
        const nicks = nicksByKey.get(key) ?? [];
        if (!id || nicks.includes(nick)) continue;
        // Setting a known key leaves it in its old position, so a key's age counts from its first
        // reader, not its latest.
        nicksByKey.set(key, [...nicks, nick]);
        changed = true;
      }
      if (changed) writing.afterLast();
    },

    readers(room, ids) {
      if (!room) return [];
      // The same nick may stand under several ids of one message, hence the set.
      return [...new Set(ids.flatMap((id) => nicksByKey.get(keyOf(room, id)) ?? []))];
    },

    forgetRoom(room) {
      const prefix = keyOf(room, '');
      const keys = [...nicksByKey.keys()].filter((key) => key.startsWith(prefix));
      for (const key of keys) nicksByKey.delete(key);
      if (keys.length > 0) writing.afterLast();
    },
  };
}

function dropOldest(nicksByKey: Map<string, string[]>): void {
  let count = 0;
  let length = 0;
  // Walks a copy from the newest key back. Both sums only grow, so once a limit is passed all
  // older keys go too: of 4001 short keys, just the first is deleted.
  for (const [key, nicks] of [...nicksByKey].toReversed()) {
    count += 1;
    length += key.length + nicks.join('').length;
    if (count > KEYS_MAX || length > MAX_LENGTH) nicksByKey.delete(key);
  }
}

function keyOf(room: string, id: string): string {
  // The separator keeps `forgetRoom` exact: the prefix `a@x|` doesn't match `a@xy|1`.
  return `${bareJid(room)}|${id}`;
}

function readCache(stored: unknown): Map<string, string[]> {
  if (!isRecord(stored) || !isRecord(stored.by) || !Array.isArray(stored.order)) return new Map();
  const nicksByKey = new Map<string, string[]>();
  for (const key of stored.order) {
    const nicks = typeof key === 'string' && Object.hasOwn(stored.by, key) ? stored.by[key] : null;
    if (Array.isArray(nicks))
      nicksByKey.set(
        key,
        nicks.filter((nick) => typeof nick === 'string'),
      );
  }
  return nicksByKey;
}
