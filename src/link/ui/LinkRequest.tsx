import { useEffect } from 'react';
import { ring } from '../../calls/ui/ring';
import { chatName } from '../../chats/chat-name';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { showToast } from '../../kit/toast';
import { PlanetAvatar } from '../../visuals/avatar';
import { acceptLinkSession, denyLinkSession } from '../link';
import { openLinkHub } from '../open-hub';
import { useLinkSession } from '../state';
import { Waves } from './Waves';
import './LinkRequest.css';

/** Somebody wants to come here. Nothing happens until the user has answered. */
export function LinkRequest({ peer }: { peer: BareJid }) {
  const note = useLinkSession((session) => session.note);
  const name = chatName(peer);
  useEffect(
    () => ring({ title: 'Link', body: `${chatName(peer)} хочет подключиться`, peerJid: peer }),
    [peer],
  );

  function accept(): void {
    const refusal = acceptLinkSession();
    if (refusal) showToast(refusal);
    // Whoever is visited decides there what is seen. And no chat counts as read behind the session.
    else openLinkHub();
  }

  return (
    <ModalCard label={`Link: ${name}`} className="link-request">
      <Waves>
        <PlanetAvatar name={name} jid={peer} size={84} />
      </Waves>
      {/* It may open under somebody's typing, and no key of that may answer. */}
      <h2 tabIndex={-1} data-first-focus>
        {name}
      </h2>
      <p>{note}</p>
      <div className="modal-actions">
        <Button onClick={denyLinkSession}>Отказать</Button>
        <Button kind="primary" onClick={accept}>
          Принять
        </Button>
      </div>
    </ModalCard>
  );
}
