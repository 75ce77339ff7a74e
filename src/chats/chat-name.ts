import type { BareJid } from '../common/jid';
import { addressName } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { findContact } from './contact-list';
import { useSession } from './store';

/** What the user calls a person or a room now, also when they aren't on the list. */
export function chatName(jid: BareJid): string {
  const { contacts, jid: ownJid } = useSession.getState();
  const contact = findContact(contacts, jid);
  return contact ? useChatPrefs.getState().displayName(contact, ownJid) : addressName(jid, ownJid);
}
