import { useRef } from 'react';
import { chatName } from '../../chats/chat-name';
import { messagesIn } from '../../chats/conversation';
import { firstAfter } from '../../chats/message-order';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bareJid, jidLocal } from '../../common/jid';
import { useEscape } from '../../kit/overlay';
import { showError, showToast } from '../../kit/toast';
import { useOutsideClick } from '../../kit/useOutsideClick';
import { useTextOutbox } from '../../messaging/sending/outbox';
import { retryChatMessage } from '../../messaging/sending/send';
import { Icon } from '../../visuals/icons';
import { clockHHMM } from '../parts/date-labels';
import { useListState } from '../parts/list-state';
import { type ChatFacts, nameColor } from './chat-facts';
import { SendStatusMark } from './SendStatusMark';
import { sendStatusOf } from './send-status';

const SAFETY_LABELS = {
  unreadable: 'Не удалось расшифровать',
  sealed: 'Зашифровано',
  open: 'Без шифрования',
};

/** Only its sender knows whether a text that came so much later is what he had written before. */
const LATE_MS = 10 * 60_000;

interface MessageStampProps {
  message: ChatMessage;
  chat: ChatFacts;
  isReadersOpen: boolean;
}

/** When a message was written, and what has become of it since. */
export function MessageStamp({ message, chat, isReadersOpen }: MessageStampProps) {
  const { id, ts, edited, retracted, openedAt = ts, readBy = [], hiddenFrom = [] } = message;
  /** What the user wrote below it meanwhile can't have been about these words. */
  const isAnsweredBefore = useSession((session) => {
    if (message.mine || openedAt <= ts) return false;
    const list = messagesIn(session, chat.jid);
    const later = list.slice(firstAfter(list, message));
    return later.some((other) => other.mine && other.ts < openedAt);
  });
  const isLate = !edited && (isAnsweredBefore || openedAt - ts > LATE_MS);
  const safety = safetyOf(message);
  const title = [safety && SAFETY_LABELS[safety], new Date(ts).toLocaleString('ru')];
  return (
    <span className="msg-stamp" title={title.filter(Boolean).join(' · ')}>
      {edited && !retracted && <span title="Изменено">изм.</span>}
      {isLate && !retracted && (
        <span title={`Текст пришёл ${new Date(openedAt).toLocaleString('ru')}`}>позже</span>
      )}
      {hiddenFrom.length > 0 && (
        <span title={`${retracted ? 'Ещё видят' : 'Не видят'}: ${namesOf(hiddenFrom)}`}>
          {retracted ? 'не у всех' : 'не всем'}
        </span>
      )}
      {safety === 'unreadable' && <Icon name="warning" size={12} title={SAFETY_LABELS[safety]} />}
      {safety === 'open' && <Icon name="unlock" size={12} title={SAFETY_LABELS[safety]} />}
      <time>{clockHHMM(ts)}</time>
      {message.mine && <OwnStatus message={message} chat={chat} />}
      {chat.isRoom && readBy.length > 0 && (
        <button
          type="button"
          className="msg-readers-chip"
          title="Кто прочитал – список"
          aria-expanded={isReadersOpen}
          onClick={() => useListState.getState().togglePart(id, 'readers')}
        >
          <Icon name="eye" size={13} />
          {readBy.length}
        </button>
      )}
      {isReadersOpen && <Readers readers={readBy} chat={chat} />}
    </span>
  );
}

const namesOf = (people: readonly string[]): string =>
  people.map((jid) => chatName(bareJid(jid))).join(', ');

/** Nothing can be said of what hasn't left yet, was no message or is gone. */
export function safetyOf(message: ChatMessage): keyof typeof SAFETY_LABELS | null {
  const { omemoError, encrypted, callEvent, retracted, mine, receipt } = message;
  if (omemoError) return 'unreadable';
  if (encrypted) return 'sealed';
  const isStillHere = mine && (receipt === 'sending' || receipt === 'failed');
  return isStillHere || callEvent || retracted ? null : 'open';
}

function OwnStatus({ message, chat }: Pick<MessageStampProps, 'message' | 'chat'>) {
  const { id, sendError } = message;
  const phase = useTextOutbox((outbox) => outbox.phase[id]);
  const isOnline = useSession(({ conn }) => conn === 'online');
  const status = sendStatusOf(message, { isGroup: chat.isRoom, phase, isOnline });
  function retry() {
    showToast(sendError ? `Отправляем снова. Было: ${sendError}` : 'Отправляем снова');
    retryChatMessage(id, chat.jid).catch(showError);
  }
  return status && <SendStatusMark state={status} error={sendError} onRetry={retry} />;
}

function Readers({ readers, chat }: { readers: readonly string[]; chat: ChatFacts }) {
  const listRef = useRef<HTMLDivElement>(null);
  const close = () => useListState.setState({ openPart: null });
  useEscape(close);
  useOutsideClick(listRef, '.msg-stamp', close);
  return (
    <div ref={listRef} className="msg-readers">
      <p>Прочитали ({readers.length}):</p>
      {readers.map((reader) => (
        <Reader key={reader} reader={reader} chat={chat} />
      ))}
    </div>
  );
}

function Reader({ reader, chat }: { reader: string; chat: ChatFacts }) {
  const nick = jidLocal(reader);
  const name = useSession(({ contacts }) =>
    nick ? personName(nick, bareJid(reader), contacts) : reader,
  );
  const isSelf = reader === chat.ownJid;
  return <div style={{ color: nameColor(nick || reader, chat) }}>{isSelf ? 'Вы' : name}</div>;
}
