import { useChatPrefs } from '../../session/chat-prefs';
import { useSession } from '../../session/store';
import type { Contact } from '../../session/types';
import { Icon } from '../../visuals/icons';
import { NICK_COLOR_PALETTE } from '../../visuals/nick-colors';
import { nickColorKey, nickColorOf, readableNickColor } from '../messages/nick-color-of';
import { shellSlots } from '../shell/slots';
import { useChatView } from './chat-view';
import { type RoomPerson, roomPeople } from './room-people';
import './RoomMembersPanel.css';

const PALETTE: readonly string[] = NICK_COLOR_PALETTE;
const ROLES = { owner: 'владелец', admin: 'админ', member: 'участник' } as const;

/** Who belongs to the open room, and who of them is here. */
export function RoomMembersPanel({ room }: { room: Contact }) {
  const ownJid = useSession((session) => session.jid ?? '');
  const people = roomPeople(room, ownJid);
  const { mucOccupants = [], mucMembers = [] } = room;
  const present = mucOccupants.length;
  const all = Math.max(present, mucMembers.length);
  return (
    <aside className="room-members" aria-label="Участники">
      <header>
        <h2>Участники · {present === all ? all : `${present} online / ${all}`}</h2>
        {shellSlots.fetchRoomMembers && (
          <button type="button" title="Обновить список" onClick={() => refreshMembers(room.jid)}>
            ↻
          </button>
        )}
        <button
          type="button"
          title="Закрыть"
          onClick={() => useChatView.getState().toggleMembers(false)}
        >
          <Icon name="close" size={16} />
        </button>
      </header>
      <ul>
        {people.map((person) => (
          <Member key={person.key} room={room} person={person} />
        ))}
      </ul>
      {people.length === 0 && <p>Никого нет в группе</p>}
    </aside>
  );
}

/** Asks the room for its lists; what fails leaves the people who are known. */
export function refreshMembers(room: string): void {
  shellSlots.fetchRoomMembers?.(room).catch(() => undefined);
}

function Member({ room, person }: { room: Contact; person: RoomPerson }) {
  const { nick, jid, affiliation, isOnline, isSelf } = person;
  const picked = useChatPrefs((prefs) => prefs.nickColors);
  const color = nickColorOf(room.jid, nick, picked, room.mucOccupantColors);
  const role = affiliation && ROLES[affiliation];

  function pickNextColor() {
    const key = nickColorKey(room.jid, nick);
    const place = PALETTE.indexOf(picked[key] ?? '');
    const next = PALETTE[(place + 1) % PALETTE.length];
    if (next) useChatPrefs.getState().setNickColorLocal(key, next);
  }

  return (
    <li className={isOnline ? undefined : 'offline'}>
      <b style={{ color: readableNickColor(color) }}>
        {nick}
        {isSelf && ' (вы)'}
        {!isOnline && ' · offline'}
      </b>
      <small>{[jid, role].filter(Boolean).join(' · ')}</small>
      <button
        type="button"
        className="room-members-color"
        title="Цвет ника (локально, клик – следующий)"
        style={{ background: color }}
        onClick={pickNextColor}
      />
    </li>
  );
}
