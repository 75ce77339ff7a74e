import { memo } from 'react';
import { isRoom } from '../../chats/contact-list';
import { countCallers, useLiveRoom } from '../../chats/live-rooms';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { menuEvents } from '../../kit/long-press';
import { badgeText } from '../../kit/unread-badge';
import { Icon } from '../../visuals/icons';
import { ChatAvatar } from '../parts/ChatAvatar';
import { ChatName } from '../parts/ChatName';
import { openChat } from '../parts/chat-view';
import { openOverlay } from '../parts/overlays';
import { splitPreview } from './preview-parts';
import './ChatRow.css';

interface ChatRowProps {
  contact: Contact;
  name: string;
  /** When the chat was last active, in words. */
  time: string;
  isActive: boolean;
  isSaved: boolean;
  isPinned: boolean;
  isMuted: boolean;
  /** Where Tab enters the list; the arrow keys lead on from there. */
  isTabStop: boolean;
}

/** One chat of the list. A new message redraws its own row only. */
export const ChatRow = memo(function ChatRow(props: ChatRowProps) {
  const { contact, name, time, isActive, isSaved, isPinned, isMuted, isTabStop } = props;
  const { jid, unread = 0 } = contact;
  const isSilent = !contact.lastPreview && !contact.chatState && !isSaved;
  const marks = [
    unread > 0 && 'unread',
    isPinned && 'pinned',
    isSaved && 'saved',
    isSilent && 'name-only',
  ];
  const classNames = ['chat-row', ...marks, isMuted && 'muted'].filter(Boolean);

  return (
    <button
      type="button"
      className={classNames.join(' ')}
      tabIndex={isTabStop ? 0 : -1}
      aria-current={isActive || undefined}
      onClick={() => openChat(jid)}
      {...menuEvents((at) => openOverlay('chatMenu', { jid, ...at }))}
    >
      <ChatAvatar jid={jid} name={name} isSaved={isSaved} size={46} />
      <span className="chat-row-line">
        {isRoom(contact) && (
          <Icon
            name={contact.kind === 'channel' ? 'channel' : 'members'}
            size={14}
            title={contact.kind === 'channel' ? 'Канал' : 'Группа'}
          />
        )}
        <ChatName jid={jid} name={name} className="chat-row-name" />
        {isRoom(contact) && <CallMark room={jid} />}
        {isMuted && <Icon name="mute" size={13} title="Без звука" />}
        {time && <span className="chat-row-time">{time}</span>}
      </span>
      <span className="chat-row-line">
        <Preview contact={contact} isSaved={isSaved} />
        {unread > 0 ? (
          <span className="chat-row-badge" role="img" aria-label={`непрочитанных: ${unread}`}>
            {badgeText(unread)}
          </span>
        ) : (
          isPinned && <Icon name="pin" size={14} title="Закреплён" />
        )}
      </span>
    </button>
  );
});

/** People talk in the group now. */
function CallMark({ room }: { room: BareJid }) {
  const count = useLiveRoom(room, countCallers);
  if (count === 0) return null;
  return (
    <span className="chat-row-call" role="img" aria-label={`в звонке: ${count}`}>
      <Icon name="phone" size={13} />
      {count}
    </span>
  );
}

function Preview({ contact, isSaved }: Pick<ChatRowProps, 'contact' | 'isSaved'>) {
  if (contact.chatState === 'composing' && !isSaved) {
    return <span className="chat-row-preview typing">печатает…</span>;
  }
  const preview = contact.lastPreview || (isSaved ? 'Заметки для себя' : '');
  const { author, icon, text } = splitPreview(preview);
  return (
    <span className="chat-row-preview">
      {author && `${author}: `}
      {icon && <Icon name={icon} size={14} />}
      {text}
    </span>
  );
}
