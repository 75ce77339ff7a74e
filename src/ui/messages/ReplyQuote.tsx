import type { KeyboardEvent, MouseEvent } from 'react';
import { readableText } from '../../chats/readable-text';
import { useSession } from '../../chats/store';
import { cutText } from '../../common/text';
import { useChatView } from '../parts/chat-view';
import { type ChatFacts, replyAuthorLabel } from './chat-facts';
import { useSenderName } from './useSenderName';

const QUOTE_LENGTH = 120;

interface ReplyQuoteProps {
  id: string;
  from?: string;
  /** What the answer says that it answers. */
  body?: string;
  answeredAt: number;
  chat: ChatFacts;
}

/** The answered message above an answer. A press leads to it. */
export function ReplyQuote({ id, from = '', body = '', answeredAt, chat }: ReplyQuoteProps) {
  // The message itself knows best: an answer may carry a link, or nothing.
  const quoted = useSession((session) => session.findMessage(chat.jid, id));
  // Nobody has agreed to what came in its place later.
  const { editedAt = 0, openedAt = 0 } = quoted ?? {};
  const isOther = Math.max(editedAt, openedAt) > answeredAt;
  const known = quoted && !(isOther && body) ? readableText(quoted) : readableText({ body });
  const text = isOther && !body ? `(изменено позже) ${known}` : known;
  const sender = useSenderName(quoted);
  const author = (!quoted?.mine && sender) || replyAuthorLabel(quoted?.from ?? from, chat);

  function show(event: MouseEvent | KeyboardEvent) {
    event.stopPropagation();
    useChatView.getState().jumpTo({ id, from, at: 'middle' });
  }

  return (
    <button type="button" className="msg-quote" title="Перейти к сообщению" onClick={show}>
      <b>{author}</b>
      <span>{cutText(text, QUOTE_LENGTH) || '…'}</span>
    </button>
  );
}
