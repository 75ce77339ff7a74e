import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { endLinkSession } from '../link';
import { useLinkSession } from '../state';
import { LinkDeskView } from './LinkDeskView';
import { LinkWaiting } from './LinkWaiting';
import './LinkSessionPanel.css';

/** The whole session on the side that has called, or that only talks. */
export function LinkSessionPanel() {
  const { phase, peer, lost } = useLinkSession();
  const name = peer ? chatName(peer) : 'Link';
  return (
    <section className="link-panel" aria-label={`Link – ${name}`}>
      <header>
        {phase === 'up' && peer && <PlanetAvatar name={name} jid={peer} size={40} />}
        <div>
          {phase === 'up' && (
            <>
              <b>{name}</b>
              <p role="status" className={lost ? 'weak' : undefined}>
                {lost ? 'Связь оборвалась – восстанавливаем' : 'Сеанс идёт'}
              </p>
            </>
          )}
        </div>
        <Button
          kind="danger"
          icon="close"
          title="Завершить сеанс"
          aria-label="Завершить сеанс"
          onClick={() => void endLinkSession()}
        >
          Завершить
        </Button>
      </header>
      {phase === 'up' ? <LinkDeskView full /> : <LinkWaiting />}
    </section>
  );
}
