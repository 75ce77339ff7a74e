import { memo } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { noteOutside, resetMucSendReady } from '../../messaging/rooms/standing';
import { type OpenCabin, useOpenCabin } from '../session/state';
import { cabinName } from './names';
import { cabinVisibilityText, memberPreview } from './rooms';
import { useCabinRow, useCabinRows } from './rows';
import { useCabins } from './state';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const [attic, kitchen, garage] = ['attic', 'kitchen', 'garage'].map((name) =>
  bareJid(`music-${name}@groups.household.test`),
) as [BareJid, BareJid, BareJid];

let drawn: string[] = [];
let end = () => {};

beforeEach(() => {
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts([
    { jid: PAPA, name: 'Папа' },
    ...[attic, kitchen, garage].map((jid) => ({ jid, name: 'Каюта', kind: 'group' as const })),
  ]);
  const named = { [attic]: 'Чердак', [kitchen]: 'Ёлка', [garage]: 'Гараж' };
  useCabins.setState({
    isLoaded: true,
    cabins: Object.entries(named).map(([jid, name]) => ({ jid: bareJid(jid), name, members: [] })),
  });
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  flushSync(() => root.render(<List />));
  end = () => {
    root.unmount();
    element.remove();
  };
});
afterEach(() => {
  end();
  useOpenCabin.setState({ cabin: null });
  useSession.getState().reset();
  drawn = [];
});

it('puts the open cabin first, then those where people talk, and counts each of them once', () => {
  expect(texts()).toEqual(['Гараж', 'Ёлка', 'Чердак']);
  talk(attic, 'papa-x1', PAPA);
  talk(attic, 'papa-x2', PAPA);
  talk(kitchen, 'papa', PAPA);
  talk(kitchen, 'anna', ME);
  expect(texts()).toEqual(['Ёлка Папа, Вы', 'Чердак Папа', 'Гараж']);
  useOpenCabin.setState({ cabin: OPEN });
  expect(texts()).toEqual(['Гараж (вы здесь)', 'Ёлка Папа, Вы', 'Чердак Папа']);
});

it('calls no cabin empty of which the user is kept out', () => {
  noteOutside(attic, 'kicked');
  expect(texts()).toContain('Чердак (не видно)');
  resetMucSendReady();
  expect(texts()).toContain('Чердак');
});

it('draws nothing anew while another chat gets messages', () => {
  drawn = [];
  for (let at = 1; at <= 20; at++) {
    flushSync(() => {
      const message = { id: `m${at}`, from: PAPA, to: ME, body: 'Привет', ts: at, mine: false };
      useSession.getState().addMessage(message);
    });
  }
  expect(drawn).toEqual([]);
  talk(attic, 'papa', PAPA);
  expect(drawn).toEqual(['list', attic]);
});

it('calls the chat of a cabin like the cabin, whatever its room says', () => {
  useSession.getState().setRoomName(attic, 'Каюта');
  const { contacts } = useSession.getState();
  expect(contacts.find(({ jid }) => jid === attic)?.name).toBe('Чердак');
});

it.each([
  ['music-kitchen_--party', 'Kitchen party'],
  ['music-', 'Каюта'],
  ['music-0f8fad5b-d9cb-469f-a165-70867728950e', 'Каюта'],
])('calls a cabin at %s that has no name %s', (local, name) => {
  expect(cabinName(bareJid(`${local}@groups.household.test`))).toBe(name);
});

it('names four people, and says how many more there are', () => {
  const people = ['Мама', 'Папа', 'Оля', 'Боря', 'Дед'];
  expect(memberPreview(people)).toBe('Мама, Папа, Оля, Боря +1');
  expect(memberPreview(people.slice(1))).toBe('Папа, Оля, Боря, Дед');
  expect(cabinVisibilityText([' ', ''])).toBe('Видят каюту: только вы');
});

const OPEN: OpenCabin = {
  room: garage,
  voice: 'off',
  isPushToTalk: false,
  isDeafened: false,
  player: null,
  notice: null,
  error: null,
};

function List() {
  const rooms = useCabinRows();
  drawn.push('list');
  return rooms.map((room) => <Row key={room} room={room} />);
}

const Row = memo(({ room }: { room: BareJid }) => {
  const { name, inVoice, here, isHidden } = useCabinRow(room);
  drawn.push(room);
  return (
    <p>
      {`${name} ${inVoice.join(', ')}${here ? '(вы здесь)' : ''}${isHidden ? '(не видно)' : ''}`.trim()}
    </p>
  );
});

function talk(room: BareJid, nick: string, person: BareJid): void {
  const { setMucOccupant, setMucCallState } = useSession.getState();
  flushSync(() => {
    setMucOccupant(room, nick, true, person);
    setMucCallState(room, nick, true, false);
  });
}

function texts(): (string | null)[] {
  flushSync(() => {});
  return [...document.querySelectorAll('p')].map(({ textContent }) => textContent);
}
