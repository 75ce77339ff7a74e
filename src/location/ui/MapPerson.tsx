import { chatName } from '../../chats/chat-name';
import { useSession } from '../../chats/store';
import { type BareJid, jidLocal } from '../../common/jid';
import { geoIconById } from '../icons';
import type { Sighting } from '../state';
import { type MapView, standBeside } from '../view';
import { MapSpot } from './MapSurface';
import './MapPerson.css';

const WALKS_ABOVE = 0.8;
const HOUSE_ICONS = ['poop', 'planet'];

interface MapPeopleProps<Pin extends Sighting> {
  pins: readonly Pin[];
  view: MapView;
  chosen?: Pin;
  /** Said under the name. */
  noteOf?: (pin: Pin) => string;
  onPress: (pin: Pin) => void;
}

/** Everybody at their place on the map, and beside each other in one house. */
export function MapPeople<Pin extends Sighting>(props: MapPeopleProps<Pin>) {
  const { pins, view, chosen, noteOf, onPress } = props;
  return standBeside(pins, view).map(({ person: pin, shift }) => (
    <MapSpot key={pin.person} place={pin} view={view} shift={shift} accuracy={pin.accuracy}>
      <MapPerson
        pin={pin}
        note={noteOf?.(pin)}
        isChosen={pin === chosen}
        onClick={() => onPress(pin)}
      />
    </MapSpot>
  ));
}

interface MapPersonProps {
  pin: Sighting;
  note: string | undefined;
  isChosen: boolean;
  onClick: () => void;
}

function MapPerson({ pin, note, isChosen, onClick }: MapPersonProps) {
  const own = useSession((session) => session.jid);
  const { isSharing, heading } = pin;
  return (
    <button
      type="button"
      className={[geoPinClass(pin, pin.person === own), isChosen && 'chosen']
        .filter(Boolean)
        .join(' ')}
      onClick={onClick}
    >
      <b>{nameOnMap(pin.person, pin.nick)}</b>
      <GeoIconMark id={pin.icon} />
      {isSharing && heading !== undefined && (
        <i aria-hidden style={{ rotate: `calc(var(--turn) + ${heading}deg)` }} />
      )}
      {note && <small>{note}</small>}
    </button>
  );
}

export function GeoIconMark({ id }: { id: string }) {
  const { emoji, badge } = geoIconById(id);
  return (
    <span className="geo-icon" aria-hidden>
      {emoji}
      {badge && <em>{badge}</em>}
    </span>
  );
}

/** What the user calls people, and what they call themselves on the map behind it. */
export function nameOnMap(person: BareJid, nick = ''): string {
  const { jid } = useSession.getState();
  const name = person === jid ? 'Вы' : chatName(person);
  // Whoever has chosen none goes by their address.
  return ['', name, jidLocal(person)].includes(nick) ? name : `${name} · ${nick}`;
}

function geoPinClass({ isSharing, speed = 0, icon }: Sighting, isMine: boolean): string {
  const marks = {
    mine: isMine,
    off: !isSharing,
    pulse: isSharing && speed > WALKS_ABOVE,
    brand: HOUSE_ICONS.includes(icon),
  };
  return ['geo-pin', ...Object.entries(marks).flatMap(([mark, isOn]) => (isOn ? mark : []))].join(
    ' ',
  );
}
