import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { useTextOutbox } from '../../messaging/sending/outbox';
import { postponeBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { useAppStatus } from '../../session/status/store';
import './chat-notice.css';

/** Says why a text is still here. It leaves by itself as soon as it can. */
export function WaitingNotice({ chat }: { chat: BareJid }) {
  const isOnline = useSession(({ conn }) => conn === 'online');
  const keysProblem = useAppStatus((status) => status.keysProblem);
  const reason = useSession(({ findOwnMessage }) => {
    const queued = Object.keys(useTextOutbox.getState().phase).map(findOwnMessage);
    const waiting = queued.find(
      (message) =>
        message?.receipt === 'sending' && message.sendError && bareJid(message.to) === chat,
    );
    return waiting?.sendError;
  });
  if (!isOnline) return null;
  if (keysProblem) return <KeysNotice text={keysProblem} />;
  return reason ? (
    <div className="chat-notice waiting" role="status">
      <p>Повторяем отправку. {reason}</p>
    </div>
  ) : null;
}

/** Nothing comes or goes in any chat, and the way out may have been put off. */
function KeysNotice({ text }: { text: string }) {
  const isPostponed = useBackupGate(({ gate }) => gate?.isPostponed === true);
  return (
    <div className="chat-notice" role="status">
      <p>{text}</p>
      {isPostponed && (
        <Button kind="primary" onClick={() => postponeBackupGate(false)}>
          Что делать
        </Button>
      )}
    </div>
  );
}
