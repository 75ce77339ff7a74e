import { memo } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { parseCabinPresence, setCabinPerson } from '../../calls/group/cabin-state';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { setVoicePrefs } from '../voice/prefs';
import { musicRoomManager } from './manager';
import { useCabinMember, useCabinMembers } from './members';
import { useOpenCabin } from './state';

const [ANNA, PAPA, OLYA] = ['anna', 'papa', 'olya'].map((name) =>
  bareJid(`${name}@household.test`),
) as [BareJid, BareJid, BareJid];
const NAMESAKE = bareJid('guest@household.test');
const ATTIC = bareJid('music-attic@groups.household.test');

let drawn: string[] = [];
let end = () => {};

beforeEach(() => {
  const session = useSession.getState();
  session.setOnline(`${ANNA}/desk`);
  session.setContacts([
    { jid: PAPA, name: 'Папа' },
    { jid: OLYA, name: 'Оля' },
    { jid: ATTIC, name: 'Чердак', kind: 'group', mucNick: 'anna' },
  ]);
  const quiet = { isPushToTalk: false, isDeafened: false, player: null, notice: null, error: null };
  useOpenCabin.setState({ cabin: { room: ATTIC, voice: 'off', ...quiet } });
  come('anna', ANNA);
  come('olya', OLYA);
  come('olya·3333', OLYA);
  come('papa', PAPA);
  come('papa·1111', PAPA, { mic: '0', plat: 'exe' });
  come('papa·2222', PAPA, { mic: '1', deaf: '1', plat: 'exe' });
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  flushSync(() => root.render(<Tiles />));
  end = () => {
    root.unmount();
    element.remove();
  };
});
afterEach(() => {
  end();
  useOpenCabin.setState({ cabin: null });
  useSettings.setState({ cabinPeople: {} });
  useSession.getState().reset();
});

it('names people as the user does, those who talk first, and tells their devices apart', () => {
  expect(texts()).toEqual([
    'Папа, компьютер, без микрофона',
    'Папа, компьютер 2, не слышит',
    'Вы',
    'Оля',
  ]);
  flushSync(() => setVoicePrefs(PAPA, { muted: true }));
  expect(texts()[1]).toBe('Папа, компьютер 2, не слышит, заглушён');
  flushSync(() => {
    come('Гость');
    musicRoomManager.setUserMuted('Гость', true);
  });
  expect(texts()).toContain('кто-то (Гость), заглушён');
});

it('tells two people with one name apart', () => {
  const session = useSession.getState();
  flushSync(() => {
    session.setContacts([...session.contacts, { jid: NAMESAKE, name: 'Оля' }]);
    come('guest', NAMESAKE);
  });
  expect(texts().slice(-2)).toEqual(['Оля · guest', 'Оля · olya']);
});

it('draws only whom something has happened to', () => {
  drawn = [];
  for (let at = 1; at <= 20; at++) {
    flushSync(() => {
      const message = { id: `m${at}`, from: PAPA, to: ANNA, body: 'Привет', ts: at, mine: false };
      useSession.getState().addMessage(message);
    });
  }
  expect(drawn).toEqual([]);
  flushSync(() => come('papa·1111', PAPA, { mic: '1', plat: 'exe' }));
  expect(drawn).toEqual(['papa·1111']);
});

function Tiles() {
  const nicks = useCabinMembers();
  drawn.push('tiles');
  return nicks.map((nick) => <Tile key={nick} nick={nick} />);
}

const Tile = memo(({ nick }: { nick: string }) => {
  const { name, device, isMicOff, isDeaf, isMuted } = useCabinMember(nick);
  drawn.push(nick);
  const marks = [isMicOff && 'без микрофона', isDeaf && 'не слышит', isMuted && 'заглушён'];
  return <p>{[name, device, ...marks].filter(Boolean).join(', ')}</p>;
});

/** With what the device says of itself when it talks. */
function come(nick: string, person?: BareJid, said?: Record<string, string>): void {
  const { setMucOccupant, setMucCallState } = useSession.getState();
  setMucOccupant(ATTIC, nick, true, person);
  if (!said) return;
  setMucCallState(ATTIC, nick, true, false);
  setCabinPerson(ATTIC, nick, parseCabinPresence(said));
}

function texts(): (string | null)[] {
  return [...document.querySelectorAll('p')].map(({ textContent }) => textContent);
}
