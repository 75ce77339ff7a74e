import { useEffect, useState } from 'react';
import { revokeRoomAccess } from '../../cabins/directory/access';
import { cabinDirectory } from '../../cabins/directory/directory';
import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isCabinJid } from '../../chats/conversation';
import { sharedNick } from '../../chats/device-nicks';
import { useLiveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, readableJid } from '../../common/jid';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { askFirst } from '../../kit/question';
import { showError, showToast } from '../../kit/toast';
import { callBack, removeFromRoom } from '../../messaging/rooms/invitations';
import { fetchMucRoster, mayChangeMembers } from '../../messaging/rooms/members';
import { NICK_COLOR_PALETTE } from '../../visuals/nick-colors';
import { nickColorKey, nickColorOf, readableNickColor } from '../messages/nick-color-of';
import { useChatView } from '../parts/chat-view';
import { focusComposerWhenFree } from '../parts/focus';
import { InvitePeople } from './InvitePeople';
import {
  countPeople,
  countPresent,
  isOwnerless,
  type RoomPerson,
  roomPeople,
  useAwaited,
} from './room-people';
import './RoomMembersPanel.css';

const PALETTE: readonly string[] = NICK_COLOR_PALETTE;
const ROLES = { owner: 'владелец', admin: 'админ', member: 'участник' } as const;

/** Who belongs to the open room, and who of them is here. */
export function RoomMembersPanel({ room }: { room: Contact }) {
  const ownJid = useSession(() => currentAccount().jid);
  const occupants = useLiveRoom(room.jid, (live) => live.occupants);
  const people = roomPeople(room, occupants, ownJid);
  const mayChange = mayChangeMembers(room, ownJid);
  const awaited = useAwaited(room);
  const [isInviting, setInviting] = useState(false);
  const present = countPresent(occupants);
  const all = countPeople(room, occupants);
  const isOnline = useSession((session) => session.conn === 'online');
  const count = present === all ? all : `${present} online / ${all}`;
  const close = () => useChatView.getState().toggleMembers(false);
  useEscape(close);
  useEffect(() => focusComposerWhenFree, []);
  return (
    <aside className="room-members" aria-label="Участники">
      <header>
        <h2>
          Участники
          {isOnline && <small> · {count}</small>}
        </h2>
        {mayChange && (
          <IconButton
            title="Пригласить"
            icon="plus"
            size="small"
            onClick={() => setInviting(true)}
          />
        )}
        <IconButton
          title="Обновить список"
          icon="refresh"
          size="small"
          onClick={() => refreshMembers(room.jid)}
        />
        <CloseButton onClick={close} />
      </header>
      <ul>
        {people.map((person) => (
          <Member
            key={person.key}
            room={room}
            person={person}
            isAwaited={awaited.includes(person.key)}
            mayRemove={mayChange}
          />
        ))}
      </ul>
      {people.length === 0 && (
        <p>{isOnline ? 'Никого нет в группе' : 'Участников видно, когда есть связь'}</p>
      )}
      {isInviting && <InvitePeople room={room} onClose={() => setInviting(false)} />}
    </aside>
  );
}

/** Asks the room for its lists; what fails leaves the people who are known. */
export function refreshMembers(room: BareJid): void {
  fetchMucRoster(room).catch(() => undefined);
}

interface MemberProps {
  room: Contact;
  person: RoomPerson;
  /** Has been invited, and never was here. */
  isAwaited: boolean;
  mayRemove: boolean;
}

function Member({ room, person, isAwaited, mayRemove }: MemberProps) {
  const { nick, jid, affiliation, isOnline, isSelf } = person;
  const name = useSession(({ contacts }) =>
    isSelf ? sharedNick(nick) : personName(nick, jid, contacts),
  );
  const picked = useChatPrefs((prefs) => prefs.nickColors);
  const announced = useLiveRoom(room.jid, ({ colors }) => colors.get(nick));
  const color = nickColorOf(room.jid, nick, picked, announced);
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
        {name}
        {isSelf && ' (вы)'}
        {!isOnline && (isAwaited ? ' · ещё не в чате' : ' · offline')}
      </b>
      <small>{[jid && readableJid(jid), role].filter(Boolean).join(' · ')}</small>
      {mayRemove && !isSelf && jid && (affiliation === 'member' || affiliation === 'admin') && (
        <IconButton
          className="room-members-action"
          title="Убрать из чата"
          aria-label={`Убрать из чата: ${name}`}
          icon="close"
          size="small"
          onClick={() => void remove(room.jid, jid, name)}
        />
      )}
      {isOwnerless(room) && !isOnline && !isSelf && jid && (
        <IconButton
          className="room-members-action"
          title="Позвать снова"
          aria-label={`Позвать снова: ${name}`}
          icon="plus"
          size="small"
          onClick={() => void callAgain(room.jid, jid, name)}
        />
      )}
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

async function callAgain(room: BareJid, jid: BareJid, name: string): Promise<void> {
  try {
    if (isCabinJid(room)) await cabinDirectory.invite(room, jid);
    else await callBack(room, jid);
    showToast(`Приглашение отправлено снова: ${name}`);
  } catch (error) {
    showError(error);
  }
}

async function remove(room: BareJid, jid: BareJid, name: string): Promise<void> {
  const question = `Убрать из чата: ${name}?\nНовых сообщений этот человек не прочитает.`;
  if (!(await askFirst(question, 'Убрать'))) return;
  try {
    if (isCabinJid(room)) await revokeRoomAccess(room, jid);
    else await removeFromRoom(room, jid);
  } catch (error) {
    showError(error);
  }
}
