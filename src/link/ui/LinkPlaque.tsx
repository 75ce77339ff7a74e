import { chatName } from '../../chats/chat-name';
import { endLinkSession } from '../link';
import { openLinkHub } from '../open-hub';
import { linkSessionView, useLinkSession } from '../state';
import './LinkPlaque.css';

/** Somebody visits this computer: seen over everything, and ended from anywhere. */
export function LinkPlaque() {
  const session = useLinkSession();
  if (!session.peer || linkSessionView(session) !== 'plaque') return null;
  const name = chatName(session.peer);
  return (
    <div className="link-plaque" role="status" title={name}>
      <button type="button" className="link-plaque-text" onClick={openLinkHub}>
        <span>Идёт сеанс</span>
        <i aria-hidden>·</i>
        <b>{name}</b>
      </button>
      <button type="button" className="link-plaque-end" onClick={() => void endLinkSession()}>
        Остановить
      </button>
    </div>
  );
}
