import { memo } from 'react';
import type { RoomCallSnapshot } from '../../calls/group/manager';
import { PlanetAvatar } from '../../visuals/avatar';
import { useCabinMember } from '../session/members';
import { useSpeakers } from '../session/state';
import { CabinPicture } from './CabinPicture';
import './CabinFaces.css';

interface Place {
  /** Of its middle, and how wide: in hundredths of the window. */
  x: number;
  y: number;
  size: number;
}

const SELF_ALONE: Place = { x: 50, y: 50, size: 78 };
/** The user's own place, and those of so many others. */
const PLACES: readonly [self: Place, ...others: Place[]][] = [
  [SELF_ALONE],
  [
    { x: 82, y: 81, size: 29 },
    { x: 44, y: 44, size: 76 },
  ],
  [
    { x: 50, y: 82, size: 29 },
    { x: 26.5, y: 42, size: 45 },
    { x: 73.5, y: 42, size: 45 },
  ],
  [
    { x: 69, y: 69, size: 36 },
    { x: 31, y: 31, size: 36 },
    { x: 69, y: 31, size: 36 },
    { x: 31, y: 69, size: 36 },
  ],
];

/** So many see each other well in the round window. More of them need all the room there is. */
export const MOST_FACES = PLACES.length;

/** Those who talk, each behind a round window of their own. */
export function CabinFaces({ call: { myNick, peers } }: { call: RoomCallSnapshot }) {
  const places = PLACES[peers.length] ?? [];
  return (
    <section className="cabin-faces" aria-label="Участники разговора">
      {[myNick, ...peers.map(({ nick }) => nick)].map((nick, index) => (
        <Face key={nick} nick={nick} {...(places[index] ?? SELF_ALONE)} />
      ))}
    </section>
  );
}

const Face = memo(function Face({ nick, x, y, size }: Place & { nick: string }) {
  const member = useCabinMember(nick);
  const { isMe, person, device } = member;
  const isSpeaking = useSpeakers(({ nicks, isSelf }) => (isMe ? isSelf : nicks.has(nick)));
  const name = [member.name, device].filter(Boolean).join(' · ');
  const place = { left: `${x}%`, top: `${y}%`, width: `${size}%` };
  return (
    <figure className={isSpeaking ? 'speaking' : undefined} style={place}>
      <PlanetAvatar name={name} jid={person ?? undefined} size={54} />
      <CabinPicture member={member} />
      <figcaption title={name}>{name}</figcaption>
    </figure>
  );
});
