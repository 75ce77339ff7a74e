import { findContact } from '../../session/contact-list';
import { useSession } from '../../session/store';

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
  const { contacts, touchContact, setContactName, setActive } = useSession.getState();
  const isKnown = findContact(contacts, jid) !== undefined;
  touchContact(jid, `📇 ${name ?? 'Контакт'}`, Date.now());
  setActive(jid);
  // What the sender calls somebody must not rename a person whom the user knows.
  if (name && !isKnown) setContactName(jid, name);
}
