import { type BareJid, jidLocal } from '../common/jid';
import { ownValue } from '../common/record';
import { compareNames } from '../common/text';
import type { ChatFilter, ChatFolder, ChatKind, ChatPrefsEntry, Contact } from './types';

type PrefsByJid = Readonly<Record<string, ChatPrefsEntry>>;

/** Rooms are pinned until the user unpins them. */
export function effectivePin(entry: ChatPrefsEntry, kind: ChatKind | undefined): boolean {
  return entry.pinned ?? (kind === 'group' || kind === 'channel');
}

/** The order of the chat list on screen: the own chat, pinned chats, then the newest. */
export function sortChats(
  contacts: readonly Contact[],
  byJid: PrefsByJid,
  ownJid?: BareJid | null,
): Contact[] {
  return contacts
    .map((contact) => ({ contact, ...placeOf(contact, byJid, ownJid) }))
    .sort(
      (a, b) =>
        Number(b.isOwn) - Number(a.isOwn) ||
        Number(b.isPinned) - Number(a.isPinned) ||
        b.pinRank - a.pinRank ||
        b.newestTs - a.newestTs ||
        b.unread - a.unread ||
        compareNames(a.name, b.name),
    )
    .map(({ contact }) => contact);
}

/** Whether a chat belongs to the view that the user picked. */
export function inView(
  contact: Contact,
  filter: ChatFilter,
  byJid: PrefsByJid,
  folders: readonly ChatFolder[],
): boolean {
  const { jid } = contact;
  const isArchived = Boolean(ownValue(byJid, jid)?.archived);
  switch (filter.type) {
    case 'archive':
      return isArchived;
    case 'circle':
      if (isArchived) return false;
      return filter.circle
        ? Boolean(contact.circles?.includes(filter.circle))
        : !contact.circles?.length;
    case 'folder': {
      const folder = folders.find(({ id }) => id === filter.folderId);
      return !isArchived && Boolean(folder?.jids.includes(jid));
    }
    default:
      return !isArchived;
  }
}

/** Whether a chat answers to a search text, which is trimmed and in lower case. */
export function matchesSearch(contact: Contact, displayName: string, query: string): boolean {
  return [displayName, contact.name, contact.jid, jidLocal(contact.jid)].some((text) =>
    text.toLowerCase().includes(query),
  );
}

function placeOf(contact: Contact, byJid: PrefsByJid, ownJid: BareJid | null | undefined) {
  const entry = ownValue(byJid, contact.jid) ?? {};
  const isPinned = effectivePin(entry, contact.kind);
  return {
    isOwn: contact.jid === ownJid,
    isPinned,
    // A chat that is pinned only because it is a room stands below every chat the user pinned.
    pinRank: isPinned && entry.pinned ? (entry.pinOrder ?? 1) : 0,
    newestTs: Math.max(entry.lastTs ?? 0, contact.lastTs ?? 0),
    unread: contact.unread ?? 0,
    name: contact.name || contact.jid,
  };
}
