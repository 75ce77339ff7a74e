import type { BareJid } from '../common/jid';
import { parseJson, storedText } from '../platform/stored-text';

/** What this device keeps for one account. It survives a crash, and another tab's changes count. */
export interface AccountRecord<T> {
  /** What `parse` makes of the stored value; it gets undefined for one that is missing or damaged. */
  read(): T;
  /**
   * null removes the record. false when the storage refuses. What may be late can be the older value
   * again after a crash.
   */
  write(value: T | null, mayBeLate?: boolean): boolean;
}

/**
 * The record under `key`, which is followed by the account in the storage and, where each room has a
 * record of its own, by the room.
 */
export function accountRecord<T>(
  account: BareJid,
  key: string,
  parse: (stored: unknown) => T,
  room?: BareJid,
): AccountRecord<T> {
  const storageKey = key + account + (room === undefined ? '' : `:${room}`);
  /** Where the storage refuses, what was written holds until the page ends. */
  let known: { text: string | null; value: T } | null = null;

  return {
    read() {
      const text = account ? storedText.read(storageKey) : null;
      if (known?.text !== text) known = { text, value: parse(parseJson(text)) };
      return known.value;
    },

    write(value, mayBeLate) {
      if (!account) return false;
      const text = value === null ? null : JSON.stringify(value);
      const isStored = storedText.write(storageKey, text, mayBeLate);
      known = value && { text: isStored ? text : storedText.read(storageKey), value };
      return isStored;
    },
  };
}
