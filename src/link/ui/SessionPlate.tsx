import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { endLinkSession } from '../link';
import { linkSessionView, useDeskState, useLinkSession } from '../state';
import { LinkDeskView } from './LinkDeskView';
import './SessionPlate.css';

/**
 * What goes on with another device. A visit stands at the top of the page, where the user is led for it;
 * all else behind the last button, so that none moves away under the next press.
 */
export function SessionPlate({ place }: { place: 'top' | 'end' }) {
  const session = useLinkSession();
  const { phase, peer, note, lost } = session;
  // How it began isn't true any more once something has been allowed.
  const isRunning = useDeskState((desk) => desk.open) && !lost;
  const view = linkSessionView(session);
  const isVisit = view === 'plaque';
  if (phase === 'idle' || view === 'request' || isVisit !== (place === 'top')) return null;
  const name = peer && chatName(peer);
  return (
    <section
      // A number is typed far down on the page, and nothing else says what comes of it.
      ref={(plate) => {
        if (phase === 'seek') plate?.scrollIntoView({ block: 'nearest' });
      }}
      className="link-plate link-session"
      aria-label="Сеанс"
    >
      <header>
        {name && <PlanetAvatar name={name} jid={peer} size={44} />}
        <div>
          {name && <b>{name}</b>}
          <p role="status">{isRunning ? 'Сеанс идёт' : note}</p>
        </div>
        <Button kind="danger" onClick={() => void endLinkSession()}>
          Остановить
        </Button>
      </header>
      {isVisit && <LinkDeskView />}
    </section>
  );
}
