/*
 * Lists the people in the open cabin, each as a row with an avatar, a status line and, for anyone
 * but the user, a menu below. The card holds the id of the open menu, so opening one row closes
 * another. A row joins two sources by peerId: the participant record and playback from the rooms
 * state, and who speaks or has a device on from the media state. The rows read the media state
 * themselves, so the card needs only the list of participants.
 */
import { useState } from 'react';
import { SpeakingBars } from '../../cabins/ui/SpeakingBars';
import { IconButton } from '../../kit/IconButton';
import { PlanetAvatar } from '../../visuals/avatar';
import { isDj } from '../clock';
import { passDj } from '../dj';
import { personPrefs } from '../people';
import type { RoomsMediaState } from '../store';
import type { RoomsParticipant } from '../types';
import { Card } from './Card';
import { PersonMenu } from './PersonMenu';
import { report } from './report';
import { nameOf } from './texts';
import { useRooms, useRoomsMedia } from './use-rooms';
import '../../cabins/ui/CabinTile.css';
import './PeopleCard.css';

/** The own microphone hears something all the time. */
const SPEAKS_ABOVE = 0.08;

interface PeopleCardProps {
  onMention: (name: string) => void;
}

/** Who is in the open cabin. */
export function PeopleCard({ onMention }: PeopleCardProps) {
  const { participants } = useRooms('participants');
  /** Whose menu is open. */
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <Card title={`В каюте · ${participants.length}`}>
      <ul className="rooms-people">
        {participants.map((person) => (
          <ParticipantRow
            key={person.peerId}
            person={person}
            isOpen={person.peerId === openId}
            onToggle={() => setOpenId(person.peerId === openId ? null : person.peerId)}
            onMention={onMention}
          />
        ))}
      </ul>
    </Card>
  );
}

interface ParticipantRowProps extends PeopleCardProps {
  person: RoomsParticipant;
  /** The user looks at what can be done. */
  isOpen: boolean;
  onToggle: () => void;
}

function ParticipantRow({ person, isOpen, onToggle, onMention }: ParticipantRowProps) {
  const { peerId, name, self } = person;
  // What the user calls somebody may change.
  const { playback, micLevel } = useRooms('playback', 'micLevel', 'people');
  const media = useRoomsMedia('connected', 'speaking', 'peers');
  const shownName = nameOf(person);
  // For other people the media list alone decides. The user's own row also counts when the
  // microphone level is above the threshold: 0.09 is speech, 0.08 itself is not.
  const isSpeaking = media.speaking.includes(peerId) || (self && micLevel > SPEAKS_ABOVE);
  // The false entries are dropped before joining: somebody silent and off air gets an empty class,
  // and somebody who is both gets 'speaking on-air'.
  const states = [isSpeaking && 'speaking', person.onAir && 'on-air'].filter(Boolean);
  return (
    <li className={states.join(' ')}>
      <div>
        <button
          type="button"
          className="cabin-tile"
          disabled={self}
          aria-expanded={self ? undefined : isOpen}
          onClick={onToggle}
          onContextMenu={(event) => {
            // A right click brings up this menu in place of the browser's. It only opens: unlike a
            // left click, a second one does not close the menu again.
            event.preventDefault();
            if (!isOpen) onToggle();
          }}
        >
          <span className="cabin-planet">
            <PlanetAvatar name={shownName} />
            {isSpeaking && <SpeakingBars />}
          </span>
          <span className="cabin-name">
            <b>
              {shownName}
              {self && ' (вы)'}
            </b>
            {shownName !== name && <small>{name}</small>}
            <small>{statusOf(person, playback.djId, media)}</small>
          </span>
        </button>
        {!self && isDj() && (
          <IconButton
            icon="orv-dj"
            title="Передать знак"
            onClick={() => void report(passDj(peerId), `Знак передан: ${name}.`)}
          />
        )}
      </div>
      {isOpen && <PersonMenu person={person} onMention={onMention} />}
    </li>
  );
}

/** What somebody is doing, in a line. */
function statusOf(
  { peerId, onAir, screen, deafened, self }: RoomsParticipant,
  djId: string | null,
  { connected, peers }: Pick<RoomsMediaState, 'connected' | 'peers'>,
): string {
  // May be undefined for a peer that the media state does not know; the parts that need it then
  // fall away.
  const media = peers[peerId];
  // This is a plain read and not a subscription. The row names 'people' in its useRooms call so
  // that a changed preference redraws this line.
  const { muted, volume } = personPrefs(peerId);
  // Each entry is a text or something falsy. Being on air hides the microphone state, and muting
  // hides the volume; a volume of 100 needs no words. Somebody else who is on air and unmuted at
  // 60, with nothing else on, gives 'в эфире · громкость 60%'.
  const parts = [
    peerId === djId && 'орванта',
    onAir && 'в эфире',
    connected && media && !onAir && (media.micOn ? 'микрофон вкл.' : 'микрофон выкл.'),
    media?.cameraOn && 'камера',
    (screen || media?.screenOn) && 'экран',
    deafened && 'не слышит',
    !self && muted && 'заглушён для вас',
    !self && !muted && volume !== 100 && `громкость ${volume}%`,
  ];
  // With all parts gone the joined text is '', so the fallback keeps the line from being empty.
  return parts.filter(Boolean).join(' · ') || 'слушает';
}
