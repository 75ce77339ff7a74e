import { currentAccount } from '../../chats/account';
import { liveRoom } from '../../chats/live-rooms';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { compareNames } from '../../common/text';
import { myMucAffiliation } from '../../messaging/rooms/members';
import { absenceFrom } from '../../messaging/rooms/standing';
import { useFacts } from '../facts';
import { useOpenCabin } from '../session/state';
import { cabinName, knownCabins } from './names';
import { useWayIn } from './state';

/** What the list shows of a cabin. */
export interface CabinRow {
  name: string;
  /** The people in the talk, as the user calls them. */
  inVoice: readonly string[];
  /** How many people are there, talking or not. */
  occupants: number;
  /** The user is in it. */
  here: boolean;
  /** The user is about to be. */
  joining: boolean;
  /** The user has made it. */
  mine: boolean;
  /** The user is kept out for now, and can't see who is there. */
  isHidden: boolean;
}

/** The cabins in the order of the list: the open one, then where most people talk, then by name. */
export function useCabinRows(): readonly BareJid[] {
  return useFacts(orderedCabins);
}

/** How many people talk in all cabins together. */
export function useVoiceCount(): number {
  return useFacts(() =>
    knownCabins().reduce((sum, room) => sum + peopleBehind(room, callersIn(room)).length, 0),
  );
}

/** Whether the user is kept out of any cabin, and can't see who is there. */
export function useHasHidden(): boolean {
  return useFacts(() => knownCabins().some(isHidden));
}

export function useCabinRow(jid: BareJid): CabinRow {
  const inVoice = useFacts(() => {
    const { contacts } = useSession.getState();
    const { jid: own } = currentAccount();
    return peopleBehind(jid, callersIn(jid)).map(({ nick, person }) =>
      person === own ? 'Вы' : personName(nick, person, contacts),
    );
  });
  const facts = useFacts(() => {
    const { cabin } = useOpenCabin.getState();
    const here = cabin?.room === jid;
    return {
      name: cabinName(jid),
      occupants: peopleBehind(jid, [...liveRoom(jid).occupants.keys(), ...callersIn(jid)]).length,
      here,
      joining: useWayIn.getState().room === jid || (here && cabin.voice === 'joining'),
      mine: myMucAffiliation(jid) === 'owner',
      isHidden: isHidden(jid),
    };
  });
  return { ...facts, inVoice };
}

function orderedCabins(): readonly BareJid[] {
  const open = useOpenCabin.getState().cabin?.room;
  const rooms = [...new Set([...(open ? [open] : []), ...knownCabins()])];
  const rows = rooms.map((room) => ({
    room,
    talking: peopleBehind(room, callersIn(room)).length,
    name: cabinName(room),
  }));
  rows.sort(
    (a, b) =>
      Number(b.room === open) - Number(a.room === open) ||
      b.talking - a.talking ||
      compareNames(a.name, b.name),
  );
  return rows.map(({ room }) => room);
}

const isHidden = (room: BareJid) => !['away', null].includes(absenceFrom(room));
const callersIn = (room: BareJid) => [...liveRoom(room).callers.keys()];

/** One entry for each person: some are there with several devices. */
function peopleBehind(room: BareJid, nicks: readonly string[]) {
  const { resolveMucOccupantJid } = useSession.getState();
  const people = nicks.map((nick) => ({ nick, person: resolveMucOccupantJid(room, nick) }));
  return [...new Map(people.map((one) => [one.person ?? `/${one.nick}`, one])).values()];
}
