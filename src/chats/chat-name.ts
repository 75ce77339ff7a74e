import type { BareJid } from '../common/jid';
import { addressName } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { findContact, isRoom } from './contact-list';
import { nameAmong } from './namesakes';
import { useSession } from './store';

/** What the user calls a person or a room now, also when they aren't on the list. */
export function chatName(jid: BareJid): string {
  const { contacts, jid: ownJid } = useSession.getState();
  const contact = findContact(contacts, jid);
  if (!contact) return distinctName(addressName(jid, ownJid), jid);
  const name = useChatPrefs.getState().displayName(contact, ownJid);
  return isRoom(contact) ? name : distinctName(name, jid);
}

/** A name of somebody, with the address where it could be taken for another's. */
export function distinctName(name: string, jid: BareJid | null): string {
  return nameAmong(name, jid, useSession.getState().contacts);
}
