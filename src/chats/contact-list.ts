import { bareJid } from '../common/jid';
import { withFields } from '../common/record';
import { compareNames } from '../common/text';
import type { Contact } from './types';

export function findContact(contacts: readonly Contact[], jid: string): Contact | undefined {
  const bare = bareJid(jid);
  return contacts.find((contact) => contact.jid === bare);
}

export function isRoom(contact: Contact | undefined): boolean {
  return contact?.kind === 'group' || contact?.kind === 'channel';
}

/** Somebody who lets the user see when they are there: one of their own people. */
export function isOwnPerson(contact: Contact | undefined): boolean {
  const { subscription } = contact ?? {};
  return !isRoom(contact) && (subscription === 'to' || subscription === 'both');
}

/** Somebody whom the user hasn't asked to be a contact, nor has let be one. */
export function isStranger(contact: Contact): boolean {
  const { isAsked, subscription = 'none' } = contact;
  return !isRoom(contact) && !isAsked && subscription === 'none';
}

/** The list with the entry's new fields, or the list itself when the entry has them or is missing. */
export function updateContact(
  contacts: readonly Contact[],
  jid: string,
  change: (contact: Contact) => Partial<Contact>,
): readonly Contact[] {
  const contact = findContact(contacts, jid);
  if (!contact) return contacts;
  const changed = withFields(contact, change(contact));
  return changed === contact
    ? contacts
    : contacts.map((other) => (other === contact ? changed : other));
}

/** Newest message first, then most unread, then by name. A list in order stays the same list. */
export function orderContacts(contacts: readonly Contact[]): readonly Contact[] {
  const ordered = contacts.toSorted(compareContacts);
  return ordered.every((contact, index) => contact === contacts[index]) ? contacts : ordered;
}

/** What an entry becomes when the roster, a bookmark or a screen names it again. */
export function mergeContact(existing: Contact, incoming: Contact): Contact {
  const kind = incoming.kind || existing.kind;
  // A room has an archive of its own, of which nothing is known yet.
  const isSameArchive = isRoom(existing) === isRoom({ ...existing, kind });
  const { mamFirstId, mamComplete, mamLoaded } = isSameArchive ? existing : {};
  return keepEqualContact(existing, {
    ...incoming,
    lastPreview: existing.lastPreview ?? incoming.lastPreview,
    lastTs: existing.lastTs ?? incoming.lastTs,
    unread: existing.unread,
    mucMembers: existing.mucMembers ?? incoming.mucMembers,
    chatState: existing.chatState,
    chatStateAt: existing.chatStateAt,
    mamFirstId,
    mamComplete,
    mamLoaded,
    kind,
    mucNick: incoming.mucNick || existing.mucNick,
    mucRole: incoming.mucRole || existing.mucRole,
    subject: incoming.subject || existing.subject,
    profileLevel: incoming.profileLevel ?? existing.profileLevel,
    mucName: incoming.mucName || existing.mucName,
  });
}

function compareContacts(a: Contact, b: Contact): number {
  return (
    (b.lastTs ?? 0) - (a.lastTs ?? 0) ||
    (b.unread ?? 0) - (a.unread ?? 0) ||
    compareNames(a.name || a.jid, b.name || b.jid)
  );
}

/** The existing record when nothing differs, so that a repeated roster redraws no row. */
function keepEqualContact(existing: Contact, merged: Contact): Contact {
  const keys = new Set([...Object.keys(existing), ...Object.keys(merged)]) as Set<keyof Contact>;
  for (const key of keys) {
    if (!isEqualField(existing[key], merged[key])) return merged;
  }
  return existing;
}

function isEqualField(a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return Object.is(a, b);
  return a.length === b.length && a.every((value, index) => Object.is(value, b[index]));
}
