import { useState } from 'react';
import { useSession } from '../../chats/store';
import { type BareJid, jidLocal } from '../../common/jid';
import { Button } from '../../kit/Button';
import { appLog } from '../../platform/log';
import { acceptSubRequest, declineSubRequest } from '../../session/roster';
import { PlanetAvatar } from '../../visuals/avatar';
import './SubRequests.css';

/** Anybody may ask under any number of addresses, and the chats stand below. */
const SHOWN_AT_FIRST = 2;

/** People who ask to be contacts. Each stays until it is answered. */
export function SubRequests() {
  const requests = useSession((session) => session.subRequests);
  const [isOpen, setOpen] = useState(false);
  const shown = isOpen ? requests : requests.slice(0, SHOWN_AT_FIRST);
  const others = requests.length - SHOWN_AT_FIRST;
  return (
    <>
      {shown.map((jid) => (
        <SubRequest key={jid} jid={jid} />
      ))}
      {others > 0 && (
        <Button
          className="sub-request-more"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? 'Свернуть запросы' : `Ещё запросы: ${others}`}
        </Button>
      )}
    </>
  );
}

function SubRequest({ jid }: { jid: BareJid }) {
  return (
    <div className="sub-request">
      <PlanetAvatar jid={jid} name={jidLocal(jid) || jid} size={46} />
      <p>
        <b>{jidLocal(jid) || jid}</b> хочет добавить вас в контакты
        <small title={jid}>{jid}</small>
      </p>
      <div className="sub-request-answers">
        <Button kind="primary" onClick={() => accept(jid)}>
          Принять
        </Button>
        <Button onClick={() => decline(jid)}>Отклонить</Button>
      </div>
    </div>
  );
}

function accept(jid: BareJid): void {
  acceptSubRequest(jid).catch((error) => appLog.warn('roster', 'accept failed', error));
}

function decline(jid: BareJid): void {
  declineSubRequest(jid).catch((error) => appLog.warn('roster', 'decline failed', error));
}
