import { useState } from 'react';
import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { PlanetAvatar } from '../../visuals/avatar';
import { Icon } from '../../visuals/icons';
import { endLinkSession, retryLinkSession } from '../link';
import { useLinkSession } from '../state';
import { Waves } from './Waves';
import './LinkWaiting.css';

/** Somebody isn't reached yet, or not any more. */
export function LinkWaiting() {
  const { phase, peer, note } = useLinkSession();
  const name = peer ? chatName(peer) : 'Link';
  const isAsking = phase === 'ask';
  return (
    <div className="link-waiting">
      <Waves isOver={isAsking}>
        {peer ? <PlanetAvatar name={name} jid={peer} size={112} /> : <Icon name="link" size={48} />}
      </Waves>
      {isAsking ? (
        <RetryQuestion note={note} />
      ) : (
        <>
          <h2>{name}</h2>
          <p role="status">{note}</p>
        </>
      )}
    </div>
  );
}

function RetryQuestion({ note }: { note: string }) {
  // This may be a window of its own, and toasts would lie behind it.
  const [refusal, setRefusal] = useState<string | null>(null);
  return (
    <div role="dialog" aria-label="Повторить подключение?">
      <h2>Повторить подключение?</h2>
      <small role="status">{refusal ?? note}</small>
      <div className="link-actions">
        <Button kind="primary" onClick={() => setRefusal(retryLinkSession())}>
          Повторить
        </Button>
        <Button onClick={() => void endLinkSession()}>Закрыть</Button>
      </div>
    </div>
  );
}
