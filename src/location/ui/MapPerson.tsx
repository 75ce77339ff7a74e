import { chatName } from '../../chats/chat-name';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { geoIconById } from '../icons';
import type { Sighting } from '../state';
import './MapPerson.css';

const WALKS_ABOVE = 0.8;
const HOUSE_ICONS = ['poop', 'planet'];

interface MapPersonProps {
  pin: Sighting;
  name: string;
  /** Said under the name. */
  note?: string;
  isChosen?: boolean;
  onClick: () => void;
}

/** Somebody on the map. */
export function MapPerson({ pin, name, note, isChosen, onClick }: MapPersonProps) {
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
      <b>{name}</b>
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
export function nameOnMap(person: BareJid): string {
  const { jid } = useSession.getState();
  return person === jid ? 'Вы' : chatName(person);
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
