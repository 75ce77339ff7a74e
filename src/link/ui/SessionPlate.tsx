import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { endLinkSession } from '../link';
import { linkSessionView, useLinkSession } from '../state';
import { LinkDeskView } from './LinkDeskView';
import './SessionPlate.css';

/** What goes on with another device, or how the last session has ended. */
export function SessionPlate() {
  const session = useLinkSession();
  const { phase, peer, note } = session;
  if (phase === 'idle') {
    return (
      note && (
        <p className="link-plate link-news" role="status">
          {note}
        </p>
      )
    );
  }
  const view = linkSessionView(session);
  if (view === 'request') return null;
  const name = peer && chatName(peer);
  return (
    <section className="link-plate link-session" aria-label="Сеанс">
      <header>
        {name && <PlanetAvatar name={name} jid={peer} size={44} />}
        <div>
          {name && <b>{name}</b>}
          <p role="status">{note}</p>
        </div>
        <Button kind="danger" onClick={() => void endLinkSession()}>
          Остановить
        </Button>
      </header>
      {view === 'plaque' && <LinkDeskView />}
    </section>
  );
}
