import { memo } from 'react';
import { chatName, distinctName } from '../../chats/chat-name';
import { findContact } from '../../chats/contact-list';
import { messageDomId } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { jidLocal } from '../../common/jid';
import { isRecoverable } from '../../messaging/recovery/ask';
import { Icon } from '../../visuals/icons';
import { type ChatFacts, nameColor } from './chat-facts';
import { type ContactCard, openContactCard, parseContactCard } from './contact-card';
import { DaySeparator } from './DaySeparator';
import { MessageContent } from './MessageContent';
import { ReactionsBar } from './ReactionsBar';
import { RepairBlock } from './RepairBlock';
import { senderKey } from './row-facts';
import { useSenderName } from './useSenderName';
import './MessageRow.css';

interface MessageRowProps {
  message: ChatMessage;
  chat: ChatFacts;
  /** Something may be missing before it. */
  isBehindGap: boolean;
  startsDay: boolean;
  isFirstUnread: boolean;
  /** Continues what its sender has just said. */
  isFollowOn: boolean;
  /** The searched text, for the messages that hold it. */
  query: string;
  isActiveHit: boolean;
  selection: 'selected' | 'selectable' | null;
  openPart: 'reactions' | 'readers' | null;
}

/** One message. It is drawn again only when one of its own properties has changed. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  const { message, chat, isFollowOn, query, selection, openPart } = props;
  const { id, from, ts, mine, callEvent, retracted, body } = message;
  const marks = {
    'msg-call': Boolean(callEvent),
    mine,
    'msg-group': chat.isRoom,
    'msg-follow': isFollowOn,
    'msg-search-match': query !== '',
    'msg-search-active': props.isActiveHit,
    'msg-selected': selection === 'selected',
    'msg-selectable': selection === 'selectable',
  };
  const classNames = Object.entries(marks).flatMap(([name, isOn]) => (isOn ? name : []));
  return (
    <>
      {props.isBehindGap && (
        <p className="message-list-archive">Здесь может не хватать сообщений</p>
      )}
      {props.startsDay && <DaySeparator timeMs={ts} />}
      {props.isFirstUnread && (
        // biome-ignore lint/a11y/useSemanticElements: a rule can't hold a text
        <div className="msg-unread" role="separator" aria-label="Непрочитанные">
          <span>Непрочитанные</span>
        </div>
      )}
      <div
        id={messageDomId(message)}
        className={['msg', ...classNames].join(' ')}
        data-msg-id={id}
        data-msg-from={senderKey(message)}
        data-msg-jid={from}
      >
        <div className="msg-bubble">
          {chat.isRoom && !mine && !isFollowOn && <SenderName message={message} chat={chat} />}
          <MessageContent
            message={message}
            chat={chat}
            query={query}
            isReadersOpen={openPart === 'readers'}
          />
          {isRecoverable(message) && <RepairBlock message={message} />}
          {!retracted && <ContactCardButton body={body} />}
          {!retracted && (
            <ReactionsBar
              message={message}
              peerJid={chat.jid}
              ownJid={chat.ownJid}
              pickerOpen={openPart === 'reactions'}
            />
          )}
        </div>
      </div>
    </>
  );
});

function SenderName({ message, chat }: Pick<MessageRowProps, 'message' | 'chat'>) {
  const { mucNick, from } = message;
  const name = useSenderName(message) || chat.name || jidLocal(from);
  return (
    <div className="msg-sender" style={{ color: nameColor(mucNick || name, chat) }}>
      {name}
    </div>
  );
}

function ContactCardButton({ body }: { body: string }) {
  const card = parseContactCard(body);
  return card && <CardButton {...card} />;
}

function CardButton({ jid, name }: ContactCard) {
  // The sender may call anybody like somebody else on the list.
  const person = useSession(({ contacts }) =>
    findContact(contacts, jid) ? chatName(jid) : distinctName(name ?? jid, jid),
  );
  return (
    <button type="button" className="msg-card" onClick={() => openContactCard(jid, name)}>
      <Icon name="contact" size={18} />
      <span>{person} · открыть чат</span>
    </button>
  );
}
