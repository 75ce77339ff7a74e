import { isRoom } from '../chats/contact-list';
import type { Contact } from '../chats/types';

/** Strangers never get a place, whatever they have written. */
export function isFriend(contact: Contact): boolean {
  return !isRoom(contact) && (contact.subscription ?? 'none') !== 'none';
}
