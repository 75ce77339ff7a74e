/*
 * Fills the app's shared stores with a small household, so that cabin screens can be shown without
 * a server or a real call. `makeFamily` comes first with session, contacts and cabins; `talk` lays
 * a call and an open cabin over it, and `leaveAll` ends both and resets the session. The stores
 * outlive a test, so skipping `leaveAll` hands the talk on to the next one.
 */
import { vi } from 'vitest';
import {
  forgetCabinPeople,
  parseCabinPresence,
  setCabinPerson,
} from '../../calls/group/cabin-state';
import { useRoomCall } from '../../calls/group/manager';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { saveRoomRecipients } from '../../omemo/room-recipients';
import { cabinDirectory } from '../directory/directory';
import { useCabins } from '../directory/state';
import { type OpenCabin, useOpenCabin } from '../session/state';

export const ME = bareJid('mama@household.test');
export const PAPA = bareJid('papa@household.test');
export const OLYA = bareJid('olya@household.test');
export const LIVING_ROOM = bareJid('music-1@groups.household.test');
export const DACHA = bareJid('music-2@groups.household.test');

const OWN_NICK = 'mama·aaa1';
const PEERS = [
  { nick: 'papa·aaa2', person: PAPA },
  { nick: 'olya·aaa3', person: OLYA },
];

/** Mama has two cabins, and nobody is there. */
export function makeFamily(): void {
  // It would find no server.
  vi.spyOn(cabinDirectory, 'refresh').mockResolvedValue();
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  // The three people differ in their subscription, so a list that goes by it can be told from one
  // that shows everybody.
  session.setContacts([
    { jid: PAPA, name: 'Папа', subscription: 'both' },
    { jid: OLYA, name: 'Оля', subscription: 'to' },
    { jid: bareJid('anna@household.test'), name: 'Анна', subscription: 'from' },
    { jid: LIVING_ROOM, name: 'Каюта', kind: 'group', mucNick: OWN_NICK },
  ]);
  const cabins = [
    { jid: LIVING_ROOM, name: 'Гостиная', members: [] },
    { jid: DACHA, name: 'Дача', members: [] },
  ];
  useCabins.setState({ cabins, isLoaded: true });
}

/** Mama, Papa and Olya talk in the living room, or Mama and these; all or nobody with a camera. */
export function talk(cabin: Partial<OpenCabin> = {}, others = PEERS, camera?: MediaStream): void {
  const { setMucJoined, setMucMembers, setMucOccupant, setMucCallState } = useSession.getState();
  const room = LIVING_ROOM;
  // The own device is an occupant of the room like the rest, but the call's peers below are built
  // from `others` alone.
  const people = [{ nick: OWN_NICK, person: ME }, ...others];
  saveRoomRecipients(
    ME,
    room,
    people.map(({ person }) => person),
  );
  setMucMembers(
    room,
    people.map(({ person: jid }) => ({ jid, affiliation: jid === ME ? 'owner' : 'member' })),
  );
  setMucJoined(room, true);
  for (const { nick, person } of people) {
    setMucOccupant(room, nick, true, person);
    setMucCallState(room, nick, true, false);
    setCabinPerson(room, nick, parseCabinPresence({ cam: camera ? '1' : '0' }));
  }
  // One stream serves everybody: each peer shows it, and its first video track is the own picture.
  // Without a camera both are null.
  const stream = camera ?? null;
  const peers = others.map((peer) => ({
    ...peer,
    ...({ state: 'active', platform: 'exe', isLost: false, isMuted: false } as const),
    ...{ stream, isCameraOn: camera !== undefined },
  }));
  useRoomCall.setState({
    call: {
      ...{ room, myNick: OWN_NICK, micOn: true, isHeld: false, isOffline: false, peers },
      ownPicture: stream?.getVideoTracks()[0] ?? null,
    },
  });
  const calm = { isPushToTalk: false, isDeafened: false, player: null, notice: null, error: null };
  // `cabin` is spread last, so a caller's fields win over these defaults, as `{ isDeafened: true
  // }` does over `calm`.
  useOpenCabin.setState({ cabin: { room, voice: 'on', ...calm, ...cabin } });
}

export function leaveAll(): void {
  useOpenCabin.setState({ cabin: null });
  useRoomCall.setState({ call: null });
  forgetCabinPeople();
  useSession.getState().reset();
  vi.restoreAllMocks();
}
