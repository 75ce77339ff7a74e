import { useChatPrefs } from '../chats/chat-prefs';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { createDelayedWrite } from '../platform/delayed-write';
import { readStoredJson, storedText } from '../platform/stored-text';

const WRITE_DELAY_MS = 1000;
/** What the server tells of people and rooms; everything else is stored elsewhere or is of the day. */
const FIELDS = ['jid', 'name', 'kind', 'subscription', 'circles', 'mucNick', 'mucName'];

const writing = createDelayedWrite(write, WRITE_DELAY_MS);
let isStarted = false;

/** Keeps the chat list as the server last told it, for a start without a connection. */
export function keepContactList(): void {
  if (isStarted) return;
  isStarted = true;
  useSession.subscribe(({ jid, contacts }, before) => {
    if (jid && bareJid(jid) !== bareJid(before.jid ?? '')) show(bareJid(jid));
    else if (contacts !== before.contacts) writing.soon();
  });
}

function show(account: string): void {
  const { contacts, setContacts } = useSession.getState();
  const stored = readStoredJson(storedText, storageKey(account));
  const entries = Array.isArray(stored) ? stored.filter(isEntry) : [];
  setContacts(entries.filter((entry) => !findContact(contacts, entry.jid) && isStillListed(entry)));
}

/** Rooms without a past may have been left on another device; their bookmarks will tell. */
function isStillListed(entry: Contact): boolean {
  return !isRoom(entry) || useChatPrefs.getState().get(entry.jid).lastTs !== undefined;
}

function write(): void {
  const { jid, contacts } = useSession.getState();
  if (!jid) return;
  const account = bareJid(jid);
  const listed = contacts.filter(
    (contact) =>
      contact.subscription ||
      contact.jid === account ||
      (isRoom(contact) && !isCabinJid(contact.jid)),
  );
  const key = storageKey(account);
  const text = JSON.stringify(listed, FIELDS);
  if (text !== storedText.read(key)) storedText.write(key, text);
}

function isEntry(value: unknown): value is Contact {
  return isRecord(value) && typeof value.jid === 'string' && typeof value.name === 'string';
}

function storageKey(account: string): string {
  return `orvanta.contacts.v1:${account}`;
}
