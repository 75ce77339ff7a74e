import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { showToast } from '../../kit/toast';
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
  function retry(): void {
    const refusal = retryLinkSession();
    if (refusal) showToast(refusal);
  }
  return (
    <div role="dialog" aria-label="Повторить подключение?">
      <h2>Повторить подключение?</h2>
      <small>{note}</small>
      <div className="link-actions">
        <Button kind="primary" onClick={retry}>
          Повторить
        </Button>
        <Button onClick={() => void endLinkSession()}>Закрыть</Button>
      </div>
    </div>
  );
}
