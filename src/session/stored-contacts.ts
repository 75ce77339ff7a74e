import { type Account, whileLoggedIn } from '../chats/account';
import { useChatPrefs } from '../chats/chat-prefs';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { knownNames } from '../chats/known-names';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { isRecord } from '../common/record';
import { createDelayedWrite } from '../platform/delayed-write';

const WRITE_DELAY_MS = 1000;

let isStarted = false;

/** Keeps the chat list as the server last told it, for a start without a connection. */
export function keepContactList(): void {
  if (isStarted) return;
  isStarted = true;
  whileLoggedIn(keepList);
}

function keepList({ jid: account, record }: Account): () => void {
  const stored = record('orvanta.contacts.v1:', readEntries);
  const { contacts, setContacts } = useSession.getState();
  let listed = contacts;
  const isKept = (contact: Contact) =>
    contact.subscription !== undefined ||
    contact.jid === account ||
    (isRoom(contact) && !isCabinJid(contact.jid));
  const writing = createDelayedWrite(() => {
    stored.write(listed.filter(isKept).map(toldFields));
    knownNames().note(listed.flatMap(namedPerson));
  }, WRITE_DELAY_MS);
  setContacts(
    stored.read().filter((entry) => !findContact(contacts, entry.jid) && isStillListed(entry)),
  );
  return useSession.subscribe((session, before) => {
    if (session.contacts === before.contacts) return;
    listed = session.contacts;
    writing.soon();
  });
}

/** One of the user's people, if they go by more than their address. */
function namedPerson(contact: Contact): { jid: BareJid; name: string }[] {
  const { jid, subscription } = contact;
  const name = useChatPrefs.getState().get(jid).nickname || contact.name;
  const isNamed = !isRoom(contact) && subscription !== undefined && name !== jidLocal(jid);
  return isNamed ? [{ jid, name }] : [];
}

/** Rooms without a past may have been left on another device; their bookmarks will tell. */
function isStillListed(entry: Contact): boolean {
  return !isRoom(entry) || useChatPrefs.getState().get(entry.jid).lastTs !== undefined;
}

/** What the server tells of people and rooms; everything else is stored elsewhere or is of the day. */
function toldFields(contact: Contact): Contact {
  const { jid, name, kind, subscription, circles, mucNick, mucName } = contact;
  return { jid, name, kind, subscription, circles, mucNick, mucName };
}

function readEntries(stored: unknown): readonly Contact[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(isEntry).map((entry) => ({ ...entry, jid: bareJid(entry.jid) }));
}

function isEntry(value: unknown): value is Omit<Contact, 'jid'> & { jid: string } {
  return isRecord(value) && typeof value.jid === 'string' && typeof value.name === 'string';
}
