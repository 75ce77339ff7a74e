import type { CSSProperties } from 'react';
import { useLiveRoom } from '../../../chats/live-rooms';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { PlanetAvatar } from '../../../visuals/avatar';
import type { RoomCallSnapshot } from '../manager';
import { type CallPerson, callLineText } from './call-people';
import './CallPeople.css';

interface CallPeopleProps {
  call: RoomCallSnapshot;
  people: readonly CallPerson[];
}

/** Everybody in the call, and how well they can be heard. */
export function CallPeople({ call, people }: CallPeopleProps) {
  const { room, myNick, micOn, isHeld } = call;
  const account = useSession((session) => session.jid);
  const colors = useLiveRoom(room, (live) => live.colors);
  const ownLine = isHeld ? 'Говорите в личном звонке' : `Микрофон ${micOn ? 'вкл' : 'выкл'}`;
  return (
    <ul className="call-people" aria-label="Кто в звонке">
      <Person name="Вы" jid={account} color={colors.get(myNick)} line={ownLine} />
      {people.map((person) => (
        <Person
          key={person.nick}
          name={person.name}
          jid={person.person}
          color={colors.get(person.nick)}
          line={[person.device, callLineText(person)].filter(Boolean).join(' · ')}
          state={person.isLost ? 'lost' : person.state}
        />
      ))}
    </ul>
  );
}

interface PersonProps {
  name: string;
  jid: BareJid | null;
  /** What they have chosen for their name. */
  color: string | undefined;
  line: string;
  state?: CallPerson['state'] | 'lost';
}

function Person({ name, jid, color, line, state }: PersonProps) {
  return (
    <li className={state} style={{ '--nick-color': color } as CSSProperties}>
      <PlanetAvatar name={name} jid={jid ?? undefined} size={36} />
      <b title={name}>{name}</b>
      <small>{line}</small>
    </li>
  );
}
