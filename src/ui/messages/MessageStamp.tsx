import { useRef } from 'react';
import { useEscape } from '../../kit/overlay';
import { showToast } from '../../kit/toast';
import { useTextOutbox } from '../../messaging/outbox';
import { retryChatMessage } from '../../messaging/send';
import type { ChatMessage } from '../../session/types';
import { Icon } from '../../visuals/icons';
import { clockHHMM } from '../list/date-labels';
import { type ChatFacts, nameColor } from './chat-facts';
import { useListState } from './list-state';
import { SendStatusMark } from './SendStatusMark';
import { sendStatusOf } from './send-status';
import { useOutsideClick } from './useOutsideClick';

interface MessageStampProps {
  message: ChatMessage;
  chat: ChatFacts;
  isReadersOpen: boolean;
}

/** When a message was written, and what has become of it since. */
export function MessageStamp({ message, chat, isReadersOpen }: MessageStampProps) {
  const { id, ts, edited, retracted, omemoError, encrypted, callEvent, readBy = [] } = message;
  const isOpen = !encrypted && !chat.isRoom && !callEvent;
  const safety = omemoError
    ? 'Не удалось расшифровать'
    : encrypted
      ? 'Зашифровано'
      : 'Без шифрования';
  return (
    <span className="msg-stamp" title={`${safety} · ${new Date(ts).toLocaleString('ru')}`}>
      {edited && !retracted && <span title="Изменено">изм.</span>}
      {omemoError ? (
        <Icon name="warning" size={12} title="Не удалось расшифровать" />
      ) : (
        isOpen && <Icon name="unlock" size={12} title="Без шифрования" />
      )}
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
      {isReadersOpen && <Readers nicks={readBy} chat={chat} />}
    </span>
  );
}

function OwnStatus({ message, chat }: Pick<MessageStampProps, 'message' | 'chat'>) {
  const { id, to, sendError } = message;
  const phase = useTextOutbox((outbox) => outbox.phase[id]);
  const status = sendStatusOf(message, { isGroup: chat.isRoom, phase });
  function retry() {
    showToast(sendError ? `Отправляем снова. Было: ${sendError}` : 'Отправляем снова');
    void retryChatMessage(id, to);
  }
  return status && <SendStatusMark state={status} error={sendError} onRetry={retry} />;
}

function Readers({ nicks, chat }: { nicks: readonly string[]; chat: ChatFacts }) {
  const listRef = useRef<HTMLDivElement>(null);
  const close = () => useListState.setState({ openPart: null });
  useEscape(close);
  useOutsideClick(listRef, '.msg-stamp', close);
  return (
    <div ref={listRef} className="msg-readers">
      <p>Прочитали ({nicks.length}):</p>
      {nicks.map((nick) => (
        <div key={nick} style={{ color: nameColor(nick, chat) }}>
          {nick}
        </div>
      ))}
    </div>
  );
}
