import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { changeLiveRoom, useLive } from '../chats/live-rooms';
import { noteServerTime } from '../chats/server-clock';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { sendControl } from '../signals/sealing';
import { forgetGeoFriend, setGeoSharing } from './choice';
import { noteCabin } from './sharing';

vi.mock('../signals/sealing', () => ({ sendControl: vi.fn(async () => {}) }));

const PAPA = bareJid('papa@household.test');
const OLYA = bareJid('olya@household.test');
const HOME = { latitude: 55.75, longitude: 37.62, accuracy: 10 } as GeolocationCoordinates;

let isSilent = false;

beforeEach(async () => {
  vi.useFakeTimers();
  noteServerTime(new Date().toISOString());
  isSilent = false;
  const watchPosition = (tell: PositionCallback, fail: PositionErrorCallback) => {
    if (isSilent) setTimeout(fail, 15_000, { code: 3 });
    else tell({ coords: HOME } as GeolocationPosition);
    return 1;
  };
  const receiver = { watchPosition, clearWatch() {} } as unknown as Geolocation;
  vi.spyOn(navigator, 'geolocation', 'get').mockReturnValue(receiver);
  const session = useSession.getState();
  session.setOnline('mama@household.test/desk');
  session.setContacts(
    [PAPA, OLYA].map((jid) => ({ jid, name: jid, subscription: 'both' as const })),
  );
  comeOnline(PAPA);
  setGeoSharing(true);
  await vi.advanceTimersByTimeAsync(1000);
});
afterEach(() => {
  noteServerTime(null);
  useSession.getState().reset();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it('soon tells whoever comes online where somebody is who stands still', async () => {
  expect(told()).toEqual([PAPA]);
  comeOnline(OLYA);
  await vi.advanceTimersByTimeAsync(16_000);
  expect(told()).toContain(OLYA);
});

it('tells nobody whose program would show it as a text', async () => {
  told();
  comeOnline(OLYA, 'of another maker');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told()).not.toContain(OLYA);
});

it('tells nobody through a cabin who has no tick, or was taken off the list', async () => {
  const cabin = bareJid('music-1@rooms.test');
  const guest = bareJid('guest@household.test');
  const late = bareJid('late@household.test');
  const people = [PAPA, OLYA, guest, late];
  saveRoomRecipients(bareJid('mama@household.test'), cabin, people);
  changeLiveRoom(cabin, () => ({ occupants: new Map(people.map((jid) => [jid, jid])) }));
  useSession.getState().setContacts([{ jid: late, name: late, subscription: 'none' }]);
  forgetGeoFriend(OLYA);
  useSession.getState().removeContacts([OLYA]);
  noteCabin(cabin);
  told();
  await vi.advanceTimersByTimeAsync(30_000);
  noteCabin(null);
  expect(new Set(told())).toEqual(new Set([PAPA, guest]));
});

it('tells many people less often', async () => {
  const crowd = Array.from({ length: 50 }, (_, index) => bareJid(`p${index}@household.test`));
  useSession
    .getState()
    .setContacts(crowd.map((jid) => ({ jid, name: jid, subscription: 'both' as const })));
  for (const person of crowd) comeOnline(person);
  setGeoSharing(true);
  told();
  await vi.advanceTimersByTimeAsync(100_000);
  expect(told().length).toBeLessThan(60);
});

it('tells no place after a sleep that the device had before it', async () => {
  told();
  isSilent = true;
  // The page's own clock has stood still.
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(told()).toEqual([]);
  isSilent = false;
  await vi.advanceTimersByTimeAsync(45_000);
  expect(told()).toContain(PAPA);
});

/** Who has been told since the last question. */
function told() {
  const people = vi.mocked(sendControl).mock.calls.map(([, to]) => to);
  vi.mocked(sendControl).mockClear();
  return people;
}

function comeOnline(person: typeof PAPA, device = 'ruredazidar.phone'): void {
  const { devices } = useLive.getState();
  useLive.setState({ devices: new Map([...devices, [person, [`${person}/${device}`]]]) });
}
