import { useShallow } from 'zustand/react/shallow';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isRoom } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { compareNames } from '../../common/text';

export interface Person {
  jid: BareJid;
  name: string;
}

/** Whom the user may ask into a cabin, by name: the contacts whose presence they get. */
export function useOwnPeople(): readonly Person[] {
  const own = useSession((session) => session.jid);
  const contacts = useSession(
    useShallow((session) => session.contacts.filter((contact) => isOffered(contact, own))),
  );
  const displayName = useChatPrefs((prefs) => prefs.displayName);
  return contacts
    .map((contact) => ({ jid: contact.jid, name: displayName(contact, own) }))
    .sort((a, b) => compareNames(a.name, b.name));
}

function isOffered(contact: Contact, own: BareJid | null): boolean {
  const { jid, subscription } = contact;
  return jid !== own && !isRoom(contact) && (subscription === 'both' || subscription === 'to');
}
