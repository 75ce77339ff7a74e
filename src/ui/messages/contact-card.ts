import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';

interface ContactCard {
  /** Lower-case bare JID. */
  jid: string;
  name?: string;
}

const ADDRESS = /xmpp:([\w.%+-]+@[a-z\d.-]+\.[a-z]{2,})/i;
const NAME = /📇\s*Контакт:[^\S\n]*(.*)/;

/** The person whom a message introduces, if it does. */
export function parseContactCard(body: string): ContactCard | null {
  const jid = ADDRESS.exec(body)?.[1]?.toLowerCase();
  return jid ? { jid, name: NAME.exec(body)?.[1]?.trim() || undefined } : null;
}

/** Opens the chat with the person of a card, who may be new here. */
export function openContactCard(jid: string, name?: string): void {
  const isListed = () => findContact(useSession.getState().contacts, jid) !== undefined;
  const { touchContact, setActive } = useSession.getState();
  const { get, setNickname } = useChatPrefs.getState();
  if (!isListed()) {
    touchContact(jid, `📇 ${name ?? 'Контакт'}`, serverNow());
    // What the sender calls somebody must not rename a person whom the user knows, or has deleted.
    if (name && isListed() && !get(jid).nickname) setNickname(jid, name);
  }
  setActive(jid);
}
