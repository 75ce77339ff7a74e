/*
 * Shows the chat of the open cabin and sends to it. The messages come from the rooms store and the
 * draft belongs to the parent, while the message being answered is kept here. Enter and the button
 * both end in `send`, which clears draft and answer only once the message has gone out. The field
 * has a fixed id, so that menus elsewhere can move the focus to it.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { cutText } from '../../common/text';
import { Button } from '../../kit/Button';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { TextArea } from '../../kit/TextField';
import { mentionsName, sendCabinChat } from '../chat';
import type { CabinChatMessage } from '../types';
import { Card } from './Card';
import { report } from './report';
import { formatClockTime } from './texts';
import { useRooms } from './use-rooms';
import './ChannelChat.css';

const FIELD = 'rooms-chat-field';

/** The menus of cabins and of people lead there. */
export function focusChat(): void {
  // Does nothing while no chat is on the page.
  document.getElementById(FIELD)?.focus();
}

interface ChannelChatProps {
  draft: string;
  onDraft: (text: string) => void;
}

export function ChannelChat({ draft, onDraft }: ChannelChatProps) {
  const { chat } = useRooms('chat');
  const [target, setTarget] = useState<CabinChatMessage | null>(null);
  const listRef = useRef<HTMLOListElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new message is shown
  useLayoutEffect(() => {
    // Runs before the browser paints, so a new message is never seen below the edge first. An
    // empty chat has no list, hence the `?.`.
    listRef.current?.scrollTo(0, listRef.current.scrollHeight);
  }, [chat.length]);

  async function send(): Promise<void> {
    // When sending fails, the text and the chosen answer stay for another try.
    if (!(await report(sendCabinChat(draft, target?.id)))) return;
    onDraft('');
    setTarget(null);
  }

  function handleKey(event: KeyboardEvent): void {
    // Shift+Enter stays a line break, and an Enter that confirms a word in an input method must
    // not send it half written.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    // Otherwise the Enter would also put a line break into the field.
    event.preventDefault();
    void send();
  }

  return (
    <Card title="Чат каюты" className="rooms-chat">
      {chat.length === 0 ? (
        <p className="rooms-note">
          Сообщений пока нет. Их видят все в каюте; новичку придут последние от тех, кто уже здесь.
        </p>
      ) : (
        <ol ref={listRef} aria-live="polite">
          {chat.map((message) => (
            <Message
              key={message.id}
              message={message}
              answered={chat.find(({ id }) => id === message.replyTo)}
              onReply={() => {
                // Only the id of this message is sent along; the rest is for the line above the
                // field.
                setTarget(message);
                focusChat();
              }}
            />
          ))}
        </ol>
      )}
      {target && (
        <p className="rooms-reply">
          <span>
            Ответ {target.name}: «{cutText(target.text, 60)}»
          </span>
          <CloseButton title="Отменить" onClick={() => setTarget(null)} />
        </p>
      )}
      <form
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          void send();
        }}
      >
        <TextArea
          id={FIELD}
          aria-label="Сообщение в каюту"
          placeholder="Сообщение в каюту · @имя, чтобы упомянуть"
          rows={2}
          maxLength={2000}
          value={draft}
          onChange={({ target: field }) => onDraft(field.value)}
          onKeyDown={handleKey}
        />
        <Button type="submit" kind="primary" icon="send" disabled={!draft.trim()}>
          Отправить
        </Button>
      </form>
    </Card>
  );
}

interface MessageProps {
  message: CabinChatMessage;
  /** What it replies to, while that is still here. */
  answered: CabinChatMessage | undefined;
  onReply: () => void;
}

/**
 * A message is the user's own by window id, not by name, so one sent from another window under the
 * same name counts as somebody else's. Being mentioned matters only in messages of others; one's
 * own get the class `mine` even if they contain the name.
 */
function Message({ message, answered, onReply }: MessageProps) {
  const { from, name, text, at } = message;
  const { selfId, displayName } = useRooms('selfId', 'displayName');
  const isMine = from === selfId;
  const isCalling = !isMine && mentionsName(text, displayName);
  return (
    <li className={isMine ? 'mine' : isCalling ? 'mention' : undefined}>
      <p>
        <b>{name}</b>
        {isMine && ' (вы)'}
        <time dateTime={new Date(at).toISOString()}>{formatClockTime(at)}</time>
        <IconButton icon="reply" size="small" title="Ответить" onClick={onReply} />
      </p>
      {answered && (
        <blockquote>
          {answered.name}: {cutText(answered.text, 120)}
        </blockquote>
      )}
      <div>{text}</div>
    </li>
  );
}
