import { findContact, isOwnPerson, isRoom } from '../chats/contact-list';
import { devicesOf } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import type { BareJid } from '../common/jid';
import { isOwnClientResource } from '../session/resource';

/** Strangers never get a place, whatever they have written. */
export function isFriend(contact: Contact): boolean {
  return !isRoom(contact) && (contact.subscription ?? 'none') !== 'none';
}

/**
 * Whoever is offline needs no place, and some servers would keep each one for them. Clients of other makers
 * would show each as a text. Both are known only of people of whom the user hears it.
 */
export function mayBeThere(to: BareJid): boolean {
  const contact = findContact(useSession.getState().contacts, to);
  return !isOwnPerson(contact) || devicesOf(to).some(isOwnClientResource);
}
