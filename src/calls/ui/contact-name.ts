import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import { type BareJid, jidLocal } from '../../common/jid';

/** What the user calls somebody. */
export function contactName(person: BareJid): string {
  const { contacts, jid } = useSession.getState();
  const contact = findContact(contacts, person);
  return contact ? useChatPrefs.getState().displayName(contact, jid) : jidLocal(person) || person;
}
