import { bareJid } from '../../common/jid';
import { useTextOutbox } from '../../messaging/outbox';
import { useSession } from '../../session/store';
import './chat-notice.css';

/** Says why a text is still here. It leaves by itself as soon as it can. */
export function WaitingNotice({ chat }: { chat: string }) {
  const reason = useSession(({ conn, findOwnMessage }) => {
    if (conn !== 'online') return undefined;
    const queued = Object.keys(useTextOutbox.getState().phase).map(findOwnMessage);
    const waiting = queued.find(
      (message) =>
        message?.receipt === 'sending' &&
        message.sendError &&
        bareJid(message.to) === bareJid(chat),
    );
    return waiting?.sendError;
  });
  return reason ? (
    <div className="chat-notice waiting" role="status">
      <p>Повторяем отправку. {reason}</p>
    </div>
  ) : null;
}
