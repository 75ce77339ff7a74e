import { useDeferredValue, useMemo } from 'react';
import { distinctName } from '../../chats/chat-name';
import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import { openChat } from '../parts/chat-view';
import { searchLoadedMessages } from './search-messages';
import './MessageHits.css';

/** The messages that hold the searched text. */
export function MessageHits({ query }: { query: string }) {
  const messages = useSession((session) => session.messages);
  const contacts = useSession((session) => session.contacts);
  const ownJid = useSession((session) => session.jid);
  // A long history takes some milliseconds, which the next letter must not wait for.
  const searched = useDeferredValue(query);
  const hits = useMemo(() => {
    const { displayName } = useChatPrefs.getState();
    return searchLoadedMessages(searched, messages, contacts, ownJid, displayName);
  }, [searched, messages, contacts, ownJid]);
  return (
    <section className="message-hits">
      <h2>{hits.length > 0 ? `Сообщения · ${hits.length}` : 'Сообщения'}</h2>
      {hits.map(({ jid, msgId, name, snippet }) => (
        <button key={`${jid} ${msgId}`} type="button" onClick={() => openChat(jid, msgId)}>
          <b>{distinctName(name, jid)}</b>
          <span>{snippet}</span>
        </button>
      ))}
      {hits.length === 0 && <p>В загруженных чатах совпадений нет</p>}
    </section>
  );
}
