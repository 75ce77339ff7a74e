import { currentAccount } from '../../chats/account';
import { shownAddress } from '../../chats/chat-names';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { bareJid } from '../../common/jid';
import { oneLine } from '../../common/text';

export interface ContactCard {
  /** Lower-case bare JID. */
  jid: BareJid;
  name?: string;
}

const ADDRESS = /xmpp:([\w.%+-]+@[a-z\d.-]+\.[a-z]{2,})/i;
const NAME = /📇\s*Контакт:[^\S\n]*(.*)/;

/** The person whom a message introduces, if it does. */
export function parseContactCard(body: string): ContactCard | null {
  const address = ADDRESS.exec(body)?.[1];
  return address
    ? { jid: bareJid(address), name: oneLine(NAME.exec(body)?.[1] ?? '') || undefined }
    : null;
}

/** Opens the chat with the person of a card, who may be new here. */
export function openContactCard(jid: BareJid, name?: string): void {
  const isListed = () => findContact(useSession.getState().contacts, jid) !== undefined;
  const { touchContact, setActive } = useSession.getState();
  const { get, setNickname } = useChatPrefs.getState();
  if (!isListed()) {
    touchContact(jid, `📇 ${name ?? 'Контакт'}`, serverNow());
    // What the sender calls somebody must not rename a person whom the user knows, or has deleted.
    // Nor does it stand alone: anybody can introduce an address of their own as "Папа".
    if (name && isListed() && !get(jid).nickname) {
      setNickname(jid, `${shownAddress(jid, currentAccount().jid)} (${name})`);
    }
  }
  setActive(jid);
}
