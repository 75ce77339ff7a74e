import { chatName } from '../chats/chat-name';
import { findContact } from '../chats/contact-list';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import type { BareJid } from '../common/jid';
import { showToast } from '../kit/toast';
import { useGeoChoice } from './choice';

/**
 * Tells who has just begun to see the user on the map. It may have been switched on long ago, and
 * whoever lets somebody be a contact doesn't think of it. Gives the end of it.
 */
export function tellOfNewcomers(isFriend: (contact: Contact) => boolean): () => void {
  /** Whose wish to be a contact has been answered. */
  const answered = new Set<BareJid>();
  return useSession.subscribe(({ contacts, subRequests }, before) => {
    for (const jid of before.subRequests) if (!subRequests.includes(jid)) answered.add(jid);
    if (contacts === before.contacts) return;
    for (const contact of contacts) {
      const { jid } = contact;
      // Of somebody without a subscription the server has told nothing yet.
      const wasWaiting = findContact(before.contacts, jid)?.subscription === 'none';
      if (!(wasWaiting || answered.has(jid)) || !isFriend(contact)) continue;
      answered.delete(jid);
      if (useGeoChoice.getState().denied.includes(jid)) continue;
      const name = chatName(jid);
      showToast(`${name} теперь видит вас на карте. Изменить: Параметры → Карта.`, {
        sticky: true,
      });
    }
  });
}
