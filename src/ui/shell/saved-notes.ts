import { SAVED_MESSAGES_NAME } from '../../chats/chat-names';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import { jidLocal } from '../../common/jid';

/** Keeps a chat with oneself on the list, for notes. */
export function keepSavedNotes(): () => void {
  function ensure(): void {
    const { jid: own, contacts, conn, setContacts, setContactName } = useSession.getState();
    if (!own || conn !== 'online') return;
    const notes = findContact(contacts, own);
    if (!notes) {
      const name = SAVED_MESSAGES_NAME;
      setContacts([{ jid: own, name, lastPreview: 'Заметки для себя' }]);
    } else if (['', own, jidLocal(own)].includes(notes.name)) {
      setContactName(own, SAVED_MESSAGES_NAME);
    }
  }

  ensure();
  return useSession.subscribe(({ conn, contacts }, before) => {
    if (conn !== before.conn || contacts.length !== before.contacts.length) ensure();
  });
}
