import { useMemo, useState } from 'react';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { CloseButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { TextField } from '../../kit/TextField';
import { Icon } from '../../visuals/icons';
import { ChatAvatar } from '../parts/ChatAvatar';
import { ChatName } from '../parts/ChatName';
import './ChatPicker.css';

interface ChatPickerProps {
  title: string;
  excludeJid: string;
  /** Everything but channels unless named. */
  isOffered?: (contact: Contact) => boolean;
  /** Said beside a name. */
  noteOf?: (contact: Contact) => string | false;
  /** Said when nobody is offered at all. */
  emptyText?: string;
  onPick: (jid: BareJid, contact: Contact) => void;
  onClose: () => void;
}

/** Lets the user choose a chat to send something to. */
export function ChatPicker(props: ChatPickerProps) {
  const { title, excludeJid, isOffered = isNoChannel, noteOf, onPick, onClose } = props;
  const contacts = useSession((session) => session.contacts);
  const ownJid = useSession((session) => session.jid);
  const [query, setQuery] = useState('');
  const chats = useMemo(() => {
    const { sortContacts, displayName } = useChatPrefs.getState();
    return sortContacts(contacts, ownJid)
      .filter(({ jid }) => jid !== excludeJid && !isCabinJid(jid))
      .map((contact) => ({ contact, name: displayName(contact, ownJid) }));
  }, [contacts, ownJid, excludeJid]);
  const wanted = query.trim().toLowerCase();
  const emptyText = props.emptyText && wanted ? 'Никого не нашлось' : props.emptyText;
  const found = chats.filter(
    ({ contact, name }) =>
      isOffered(contact) && [name, contact.jid].some((text) => text.toLowerCase().includes(wanted)),
  );

  return (
    <ModalCard label={title} className="chat-picker" onClose={onClose}>
      <header className="chat-picker-head">
        <h2>{title}</h2>
        <CloseButton onClick={onClose} />
      </header>
      <TextField
        type="search"
        placeholder="Поиск"
        aria-label="Поиск"
        data-first-focus
        value={query}
        onChange={(event) => setQuery(event.target.value)}
      />
      <div className="chat-picker-chats">
        {found.map(({ contact, name }) => (
          <button
            key={contact.jid}
            type="button"
            className="chat-picker-chat"
            onClick={() => onPick(contact.jid, contact)}
          >
            <ChatAvatar jid={contact.jid} name={name} isSaved={contact.jid === ownJid} size={36} />
            {isRoom(contact) && <Icon name="members" size={14} title="Группа" />}
            <ChatName jid={contact.jid} name={name} />
            {noteOf && <small>{noteOf(contact)}</small>}
          </button>
        ))}
        {found.length === 0 && <p className="chat-picker-empty">{emptyText ?? 'Нет чатов'}</p>}
      </div>
    </ModalCard>
  );
}

function isNoChannel({ kind }: Contact): boolean {
  return kind !== 'channel';
}
