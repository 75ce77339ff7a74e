import { jidLocal } from '../../common/jid';
import { useChatPrefs } from '../../session/chat-prefs';
import { findContact } from '../../session/contact-list';
import { useSession } from '../../session/store';

/** What the user calls a chat now, also when it isn't on the list. */
export function chatName(jid: string): string {
  const { contacts, jid: ownJid } = useSession.getState();
  const contact = findContact(contacts, jid);
  return contact ? useChatPrefs.getState().displayName(contact, ownJid) : jidLocal(jid) || jid;
}
