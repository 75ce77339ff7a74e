import { type BareJid, jidLocal } from '../common/jid';
import type { Contact } from './types';

const REMOVED_MAX = 500;

/**
 * What one account knew about the chats it deleted from this device, so that a chat that comes back
 * has its name and its place on the roster again.
 */
export interface RemovedContacts {
  remember(contact: Contact): void;
  forget(jid: BareJid): void;
  /** Keeps only what it knows of these people. */
  keepOnly(jids: ReadonlySet<string>): void;
  /** A new entry; it takes over what was remembered, which is forgotten then. */
  restore(jid: BareJid, fields: Partial<Contact>): Contact;
  clear(): void;
}

export function createRemovedContacts(): RemovedContacts {
  const removed = new Map<string, Contact>();

  return {
    remember(contact) {
      const { jid } = contact;
      removed.delete(jid);
      removed.set(jid, contact);
      for (const oldest of removed.keys()) {
        if (removed.size <= REMOVED_MAX) break;
        removed.delete(oldest);
      }
    },

    forget(jid) {
      removed.delete(jid);
    },

    keepOnly(jids) {
      for (const jid of removed.keys()) if (!jids.has(jid)) removed.delete(jid);
    },

    restore(jid, fields) {
      const known = removed.get(jid);
      removed.delete(jid);
      const entry: Contact = { jid, name: known?.name ?? (jidLocal(jid) || jid) };
      if (known?.subscription) entry.subscription = known.subscription;
      if (known?.circles) entry.circles = known.circles;
      return { ...entry, ...fields, jid };
    },

    clear: () => removed.clear(),
  };
}
