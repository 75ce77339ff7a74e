import { type ReactNode, useState } from 'react';
import { chatName } from '../../chats/chat-name';
import { useSession } from '../../chats/store';
import { isNeighbour } from '../../chats/unanswered';
import { type BareJid, readableJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { acceptInvitation, declineInvitation } from '../../messaging/rooms/invitations';
import { useOpenInvitations } from '../../messaging/rooms/open-invitations';
import { appLog } from '../../platform/log';
import { acceptSubRequest, declineSubRequest } from '../../session/roster';
import { PlanetAvatar } from '../../visuals/avatar';
import './SubRequests.css';

/** Anybody may ask under any number of addresses, and the chats stand below. */
const SHOWN_AT_FIRST = 2;

interface RequestProps {
  jid: BareJid;
  name: string;
  children: ReactNode;
  accept: () => unknown;
  decline: () => unknown;
}

/** People who ask to be contacts, or invite into groups. Each stays until it is answered. */
export function SubRequests() {
  const people = useSession((session) => session.subRequests);
  const invitations = useOpenInvitations();
  const [isOpen, setOpen] = useState(false);
  const requests = [
    ...people
      .toSorted((a, b) => Number(isNeighbour(b)) - Number(isNeighbour(a)))
      .map((jid) => <SubRequest key={jid} jid={jid} />),
    ...invitations.map((invitation) => {
      const { room, from, name } = invitation;
      const host = chatName(from);
      return (
        <Request
          key={room}
          jid={room}
          name={name}
          accept={() => acceptInvitation(invitation)}
          decline={() => declineInvitation(invitation)}
        >
          <b>{host}</b> зовёт вас в группу «{name}»
        </Request>
      );
    }),
  ];
  const others = requests.length - SHOWN_AT_FIRST;
  return (
    <>
      {isOpen ? requests : requests.slice(0, SHOWN_AT_FIRST)}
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
  const name = useSession(() => chatName(jid));
  const address = readableJid(jid);
  return (
    <Request
      jid={jid}
      name={name}
      accept={() => acceptSubRequest(jid)}
      decline={() => declineSubRequest(jid)}
    >
      <b>{name}</b> хочет добавить вас в контакты
      {name !== address && <small title={address}>{address}</small>}
    </Request>
  );
}

function Request({ jid, name, children, accept, decline }: RequestProps) {
  const answer = async (say: () => unknown) => {
    try {
      await say();
    } catch (error) {
      appLog.warn('roster', 'request not answered', error);
    }
  };
  return (
    <div className="sub-request">
      <PlanetAvatar jid={jid} name={name} size={46} />
      <p>{children}</p>
      <div className="sub-request-answers">
        <Button kind="primary" onClick={() => answer(accept)}>
          Принять
        </Button>
        <Button onClick={() => answer(decline)}>Отклонить</Button>
      </div>
    </div>
  );
}
