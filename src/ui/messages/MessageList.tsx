import { memo, useEffect, useLayoutEffect } from 'react';
import { findContact } from '../../chats/contact-list';
import { messageKey } from '../../chats/conversation';
import { useReadingPlace } from '../../chats/reading-place';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { UnreadBadge } from '../../kit/UnreadBadge';
import { gapIn, isBehindGap } from '../../messaging/archive/gap';
import { recoverWhileOpen } from '../../messaging/recovery/ask';
import { useListState } from '../parts/list-state';
import { ArchiveLine } from './ArchiveLine';
import type { ChatFacts } from './chat-facts';
import { ROW_ESTIMATE_PX } from './drawn-rows';
import { MessageOverlays } from './MessageOverlays';
import { MessageRow } from './MessageRow';
import { MissingPart } from './MissingPart';
import { relationTo } from './row-facts';
import { useRowGestures } from './row-gestures';
import { SelectionBar } from './SelectionBar';
import { keepOneTabStop } from './tab-stop';
import { matchesSearch } from './text-parts';
import { useMessageView } from './useMessageView';
import './MessageList.css';

interface MessageListProps {
  chat: ChatFacts;
  messages: readonly ChatMessage[];
  /** The first page of the archive has come. */
  isArchiveLoaded: boolean;
  /** The archive holds nothing older. */
  isArchiveComplete: boolean;
  query: string;
  /** Id of the search hit to bring into view. */
  activeHit: string | null;
}

/** The conversation, oldest message first. A new chat takes a new list. */
export const MessageList = memo(function MessageList(props: MessageListProps) {
  const { chat, messages, isArchiveComplete: isComplete, activeHit } = props;
  const query = props.query.trim();
  const isLoading = useSession((session) => session.mamLoading[chat.jid] ?? false);
  const view = useMessageView({ jid: chat.jid, messages, query, activeHit, isComplete });
  const gestures = useRowGestures({ chat, ...view });
  useLayoutEffect(() => useListState.getState().reset, []);
  const { jid, isRoom } = chat;
  useEffect(() => (isRoom ? undefined : recoverWhileOpen(jid)), [jid, isRoom]);
  const { contentRef } = view;
  useEffect(
    () => (contentRef.current ? keepOneTabStop(contentRef.current) : undefined),
    [contentRef],
  );
  const selection = useListState((list) => list.selection);
  const openPart = useListState((list) => list.openPart);
  const { start, end } = view.range;
  const gap = gapIn(isRoom ? jid : undefined);
  const isEmpty = messages.length === 0 && !isLoading;

  return (
    <div className="message-list">
      {selection && <SelectionBar chat={chat} messages={messages} selection={selection} />}
      <div
        ref={view.boxRef}
        className="message-list-box"
        role="log"
        aria-label="Сообщения"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: arrow keys walk through the messages from here
        tabIndex={0}
        {...gestures}
      >
        <div ref={view.contentRef} className="message-list-content">
          <MissingPart isRoom={isRoom} />
          {isEmpty && <EmptyChat jid={chat.jid} isLoaded={props.isArchiveLoaded} />}
          {!isEmpty && <ArchiveLine jid={chat.jid} isComplete={isComplete} />}
          <div ref={view.gapRef} className="message-list-gap" />
          {messages.slice(start, end).map((message, index) => (
            <MessageRow
              key={messageKey(message)}
              message={message}
              chat={chat}
              {...relationTo(messages[start + index - 1], message)}
              isBehindGap={isBehindGap(message, messages[start + index - 1], gap)}
              isFirstUnread={message.id === view.firstUnreadId}
              query={matchesSearch(message, query) ? query : ''}
              isActiveHit={message.id === activeHit}
              selection={selection && (selection.has(message.id) ? 'selected' : 'selectable')}
              openPart={openPart?.id === message.id ? openPart.part : null}
            />
          ))}
          <div
            className="message-list-gap"
            style={{ height: (messages.length - end) * ROW_ESTIMATE_PX }}
          />
        </div>
      </div>
      <EndButton jid={chat.jid} isFar={view.isFarFromEnd} onClick={view.goToEnd} />
      <MessageOverlays chat={chat} />
    </div>
  );
});

interface EndButtonProps {
  jid: BareJid;
  isFar: boolean;
  onClick: () => void;
}

/** The way to the newest message, and how many are there that nobody has seen. */
function EndButton({ jid, isFar, onClick }: EndButtonProps) {
  const seesNewest = useReadingPlace((place) => place.seesNewest);
  const unread = useSession(({ contacts }) => findContact(contacts, jid)?.unread ?? 0);
  const isNew = unread > 0 && !seesNewest;
  if (!isFar && !isNew) return null;
  const title = 'В конец диалога';
  return (
    <IconButton
      className="message-list-end"
      title={title}
      aria-label={isNew ? `${title}, непрочитанных: ${unread}` : title}
      icon="arrow-down"
      onClick={onClick}
    >
      {isNew && <UnreadBadge count={unread} />}
    </IconButton>
  );
}

function EmptyChat({ jid, isLoaded }: { jid: BareJid; isLoaded: boolean }) {
  // Whoever has asked the user in turn has the right address.
  const isUnanswered = useSession(({ contacts }) => {
    const contact = findContact(contacts, jid);
    return contact?.isAsked && contact.subscription === 'none';
  });
  return (
    <div className="message-list-empty">
      <p>Нет сообщений – напишите первым</p>
      {isUnanswered && <p>Запрос отправлен на {jid}. Проверьте адрес, если ответа нет.</p>}
      {!isLoaded && <small>История подгрузится с сервера…</small>}
    </div>
  );
}
