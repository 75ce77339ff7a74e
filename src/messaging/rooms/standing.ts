import { create } from 'zustand';
import { isInRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { ownValue } from '../../common/record';
import { Failure } from '../../platform/failure';

/** Why the account is not in a room. */
export type Absence = keyof typeof ABSENCE_TEXTS;

export const ABSENCE_TEXTS = {
  away: 'Вы не в этом чате: новые сообщения сюда не приходят.',
  removed: 'Вас убрали из этого чата.',
  kicked: 'Вас вывели из этого чата.',
  banned: 'Вам закрыли доступ в этот чат.',
  deleted: 'Этот чат удалили для всех. Переписка осталась на вашем устройстве.',
  members: 'Вас нет среди участников. Попросите кого-нибудь из чата пригласить вас.',
  password: 'В этот чат пускают по паролю.',
  nick: 'Ваше имя в этом чате занято.',
  full: 'В чате нет свободных мест.',
  restricted: 'Сервер не разрешает создавать чаты.',
  unready: 'Чат ещё не готов. Попробуйте немного позже.',
  failed: 'Войти в чат не получилось.',
} as const;

/** What to throw where only somebody in the room can go on. */
export function notInRoom(why: Absence): Failure {
  return new Failure('not_in_room', ABSENCE_TEXTS[why]);
}

/** What keeps a member out only for now. */
const PASSING: readonly Absence[] = ['nick', 'full', 'unready', 'failed'];

export function isOnlyForNow(absence: Absence): boolean {
  return PASSING.includes(absence);
}

/** The room has said that the account is none of its members. */
const FOR_GOOD: readonly Absence[] = ['removed', 'banned', 'deleted', 'members'];

export function isForGood(absence: Absence): boolean {
  return FOR_GOOD.includes(absence);
}

/** How the account stands to a room. Whether it is in the room says `isInRoom()`. */
type Standing =
  | { at: 'entering' }
  | { at: 'outside'; why: Absence }
  /** The people who may read the room are known since `readAt`. */
  | { at: 'inside'; readAt: number };

interface RoomStandings {
  byRoom: Readonly<Record<string, Standing>>;
  /** Which rooms to enter is known, so the account stays out of all others. */
  isComplete: boolean;
}

const UNKNOWN: RoomStandings = { byRoom: {}, isComplete: false };

/** Holds for one connection. */
export const useRoomStandings = create<RoomStandings>()(() => UNKNOWN);

/** The line is gone, and with it everything that was true of the rooms. */
export function resetMucSendReady(): void {
  useRoomStandings.setState(UNKNOWN);
}

/** Resolves when it is known which rooms are the account's, perhaps only after a reconnect. */
export function whenRoomsAreKnown(): Promise<void> {
  return new Promise((resolve) => {
    const check = ({ isComplete }: RoomStandings) => {
      if (!isComplete) return;
      stop();
      resolve();
    };
    const stop = useRoomStandings.subscribe(check);
    check(useRoomStandings.getState());
  });
}

export function noteEntering(rooms: readonly string[]): void {
  const entering = rooms.map((room) => [bareJid(room), { at: 'entering' }] as const);
  setStandings(Object.fromEntries(entering));
}

export function noteOutside(room: BareJid, why: Absence): void {
  useSession.getState().setMucJoined(room, false);
  setStandings({ [room]: { at: 'outside', why } });
}

/** The room's members have just been read, so that messages can be sealed for them. */
export function markMucSendReady(room: BareJid): void {
  if (isInRoom(room)) setStandings({ [room]: { at: 'inside', readAt: Date.now() } });
}

export function isMucSendReady(room: BareJid): boolean {
  return isInRoom(room) && standingOf(useRoomStandings.getState(), room)?.at === 'inside';
}

/** How old the list of the room's members is. */
export function membersAgeMs(room: BareJid): number {
  const standing = standingOf(useRoomStandings.getState(), room);
  return standing?.at === 'inside' ? Date.now() - standing.readAt : Number.POSITIVE_INFINITY;
}

/** Why the account is not in the room; null while it is, or is about to be. */
export function absenceFrom(
  room: BareJid,
  standings: RoomStandings = useRoomStandings.getState(),
): Absence | null {
  const standing = standingOf(standings, room);
  if (standing?.at === 'outside') return standing.why;
  return standing || !standings.isComplete ? null : 'away';
}

/** Whether the account is in the room, or has asked to be let in. Only then does it speak as one. */
export function isEntered(room: BareJid): boolean {
  const standing = standingOf(useRoomStandings.getState(), room);
  return standing !== undefined && standing.at !== 'outside';
}

function standingOf({ byRoom }: RoomStandings, room: BareJid): Standing | undefined {
  return ownValue(byRoom, room);
}

function setStandings(changed: Record<string, Standing>): void {
  useRoomStandings.setState(({ byRoom }) => ({ byRoom: { ...byRoom, ...changed } }));
}
