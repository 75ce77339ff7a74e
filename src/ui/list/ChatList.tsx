import { useMemo } from 'react';
import { useChatPrefs } from '../../session/chat-prefs';
import { useSession } from '../../session/store';
import { openChat } from '../chat/chat-view';
import './ChatList.css';

export function ChatList() {
  const contacts = useSession((session) => session.contacts);
  const ownJid = useSession((session) => session.jid);
  const displayName = useChatPrefs((prefs) => prefs.displayName);
  const listed = useMemo(
    () => useChatPrefs.getState().filterContacts(contacts, { type: 'all' }, { meBare: ownJid }),
    [contacts, ownJid],
  );
  return (
    <nav className="chat-list" aria-label="Чаты">
      {listed.map((contact) => (
        <button
          key={contact.jid}
          type="button"
          className="chat-row"
          onClick={() => openChat(contact.jid)}
        >
          {displayName(contact, ownJid)}
        </button>
      ))}
    </nav>
  );
}
