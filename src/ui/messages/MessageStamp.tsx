import { useRef } from 'react';
import { useLive } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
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

interface MessageStampProps {
  message: ChatMessage;
  chat: ChatFacts;
  isReadersOpen: boolean;
}

/** When a message was written, and what has become of it since. */
export function MessageStamp({ message, chat, isReadersOpen }: MessageStampProps) {
  const { id, ts, edited, retracted, readBy = [] } = message;
  const safety = safetyOf(message);
  const title = [safety && SAFETY_LABELS[safety], new Date(ts).toLocaleString('ru')];
  return (
    <span className="msg-stamp" title={title.filter(Boolean).join(' · ')}>
      {edited && !retracted && <span title="Изменено">изм.</span>}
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
      {isReadersOpen && <Readers nicks={readBy} chat={chat} />}
    </span>
  );
}

/** Nothing can be said of what hasn't left yet, was no message or is gone. */
function safetyOf(message: ChatMessage): keyof typeof SAFETY_LABELS | null {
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

function Readers({ nicks, chat }: { nicks: readonly string[]; chat: ChatFacts }) {
  const listRef = useRef<HTMLDivElement>(null);
  const close = () => useListState.setState({ openPart: null });
  useEscape(close);
  useOutsideClick(listRef, '.msg-stamp', close);
  return (
    <div ref={listRef} className="msg-readers">
      <p>Прочитали ({nicks.length}):</p>
      {nicks.map((nick) => (
        <Reader key={nick} nick={nick} chat={chat} />
      ))}
    </div>
  );
}

function Reader({ nick, chat }: { nick: string; chat: ChatFacts }) {
  const jid = useLive(() => useSession.getState().resolveMucOccupantJid(chat.jid, nick));
  const name = useSession(({ contacts }) => personName(nick, jid, contacts));
  return <div style={{ color: nameColor(nick, chat) }}>{name}</div>;
}
