import { useState } from 'react';
import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { endLinkSession } from '../link';
import { linkRole, useDeskState, useLinkSession } from '../state';
import { DeskFileButton } from './DeskFileButton';
import { DeskTools } from './DeskTools';
import { LinkDeskView } from './LinkDeskView';
import { LinkWaiting } from './LinkWaiting';
import { OtherScreen } from './OtherScreen';
import './LinkSessionPanel.css';

/** The whole session on the side that has called, or that only talks. */
export function LinkSessionPanel() {
  const session = useLinkSession();
  const heard = useDeskState(({ chat }) => chat.filter(({ from }) => from === 'peer').length);
  /** How many lines had come when the chat was closed; null while it is open. */
  const [seen, setSeen] = useState<number | null>(0);
  const { phase, peer } = session;
  const name = peer ? chatName(peer) : 'Link';
  const isUp = phase === 'up';
  const isWatching = linkRole(session) === 'watch';
  const isChatOpen = !isWatching || seen === null;
  return (
    <section className="link-panel" aria-label={`Link – ${name}`}>
      <header>
        {isUp && peer && <PlanetAvatar name={name} jid={peer} size={40} />}
        <div className="link-peer">{isUp && <State name={name} hasNote={isWatching} />}</div>
        {isUp && isWatching && (
          <DeskTools
            isChatOpen={isChatOpen}
            unread={isChatOpen ? 0 : heard - (seen ?? 0)}
            onChat={() => setSeen(isChatOpen ? heard : null)}
          />
        )}
        {isUp && !isWatching && <DeskFileButton />}
        <Button
          kind="danger"
          className="link-end"
          icon="close"
          title="Завершить сеанс"
          aria-label="Завершить сеанс"
          onClick={() => void endLinkSession()}
        >
          <span>Завершить</span>
        </Button>
      </header>
      {!isUp && <LinkWaiting />}
      {isUp && (isWatching ? <OtherScreen isChatOpen={isChatOpen} /> : <LinkDeskView full />)}
    </section>
  );
}

function State({ name, hasNote }: { name: string; hasNote: boolean }) {
  const lost = useLinkSession((session) => session.lost);
  const note = useDeskState((desk) => desk.note);
  const state = lost ? 'Связь оборвалась – восстанавливаем' : 'Сеанс идёт';
  return (
    <>
      <b>
        {name}
        {hasNote && !lost && <small>{state}</small>}
      </b>
      <p role="status" className={lost ? 'weak' : undefined}>
        {hasNote && !lost ? note : state}
      </p>
    </>
  );
}
