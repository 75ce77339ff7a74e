import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import { type BareJid, jidLocal } from '../../common/jid';

/** What the user calls a chat now, also when it isn't on the list. */
export function chatName(jid: BareJid): string {
  const { contacts, jid: ownJid } = useSession.getState();
  const contact = findContact(contacts, jid);
  return contact ? useChatPrefs.getState().displayName(contact, ownJid) : jidLocal(jid) || jid;
}
