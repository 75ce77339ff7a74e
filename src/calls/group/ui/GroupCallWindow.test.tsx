import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../../chats/store';
import { bareJid } from '../../../common/jid';
import { useSettings } from '../../../platform/settings';
import { useCallView } from '../../ui/call-view';
import { type RoomCallPeer, useRoomCall } from '../manager';
import { GroupCallButton } from './GroupCallButton';
import { GroupCallWindow } from './GroupCallWindow';

const ME = bareJid('mama@household.test');
const PAPA = bareJid('papa@household.test');
const OLYA = bareJid('olya@household.test');
const ROOM = bareJid('family@groups.household.test');

const ACTIVE = {
  platform: '',
  isMuted: false,
  state: 'active',
  isLost: false,
  stream: null,
} as const;
const PEERS: RoomCallPeer[] = [
  { ...ACTIVE, nick: 'me·aaa2', person: ME, isLost: true },
  { ...ACTIVE, nick: 'olya·aaa3', person: OLYA, state: 'failed' },
  { ...ACTIVE, nick: 'papa·aaa4', person: PAPA, platform: 'exe' },
  {
    ...ACTIVE,
    nick: 'papa·aaa5',
    person: PAPA,
    platform: 'phone',
    state: 'failed',
    error: 'Сервер не отвечает',
  },
  { ...ACTIVE, nick: 'Гость·aaa6', person: null, state: 'connecting' },
];

let root: Root;

beforeEach(() => {
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts([
    { jid: PAPA, name: 'Папа', subscription: 'both' },
    { jid: OLYA, name: 'Оля', subscription: 'both' },
    { jid: bareJid('anna@household.test'), name: 'Анна', subscription: 'both' },
    { jid: ROOM, name: 'Семья', kind: 'group' },
  ]);
  session.setMucMembers(ROOM, [
    { jid: ME, affiliation: 'owner' },
    { jid: OLYA, affiliation: 'member' },
    { jid: PAPA, affiliation: 'member' },
  ]);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <>
        <GroupCallButton room={ROOM} />
        <GroupCallWindow />
      </>,
    ),
  );
});

afterEach(() => {
  useRoomCall.setState({ call: null });
  useCallView.setState({ session: null });
  root.unmount();
  useSession.getState().reset();
});

function showCall(peers: RoomCallPeer[], { room = ROOM, isOffline = false } = {}): void {
  const self = { myNick: 'me·aaa1', micOn: true, ownPicture: null };
  const call = { ...self, room, peers, isHeld: false, isOffline };
  flushSync(() => useRoomCall.setState({ call }));
}

const press = (name: string) => page.getByRole('button', { name }).click();
const callBars = () => document.documentElement.dataset.callPip;

it('says who is there and how well each is heard, by the names that the user has for them', async () => {
  showCall(PEERS);
  const people = page.getByRole('list', { name: 'Кто в звонке' }).getByRole('listitem');
  expect(people.elements().map((person) => person.textContent)).toEqual([
    'ВВыМикрофон вкл',
    'ВВыдругое устройство · Связь прерывается – ждём',
    'ООляНет связи',
    'ППапакомпьютер · На линии',
    'ППапателефон · Сервер не отвечает',
    'Ккто-то (Гость)Соединение…',
  ]);
  await expect.element(page.getByText('Участников: 6 / 10')).toBeVisible();
  showCall([]);
  await expect.element(page.getByText('Пока вы одни')).toBeVisible();
  showCall(PEERS, { isOffline: true });
  await expect.element(page.getByText('Нет связи с сервером, разговор идёт')).toBeVisible();
  showCall([{ ...ACTIVE, nick: 'papa·aaa4', person: PAPA, state: 'connecting' }], {
    isOffline: true,
  });
  await expect.element(page.getByText('Нет связи с сервером', { exact: true })).toBeVisible();
});

it('plays everybody as loud as the user wants, also while it is only a bar', async () => {
  showCall(PEERS);
  await press('В чат – звонок продолжается');
  await expect.element(page.getByText('Звонок группы · 3')).toBeVisible();
  expect(callBars()).toBe('1');
  flushSync(() => useSettings.setState({ callVolume: 40 }));
  const players = [...document.querySelectorAll('audio')];
  expect(players.map(({ volume }) => volume)).toEqual(PEERS.map(() => 0.4));
  await press('Развернуть звонок');
  expect(callBars()).toBeUndefined();
});

it('makes room for a call between two, and comes back after it', async () => {
  showCall(PEERS);
  const card = page.getByRole('dialog', { name: 'Звонок группы: Семья' });
  const session = { id: 'c', peerJid: OLYA, direction: 'incoming', state: 'ringing' } as const;
  flushSync(() =>
    useCallView.setState({ session: { ...session, media: ['audio'], startedAt: 0 } }),
  );
  await expect.element(card).not.toBeInTheDocument();
  flushSync(() => useCallView.setState({ session: null }));
  await expect.element(card).toBeVisible();
});

it('leads to the consent without which people do not hear each other', async () => {
  showCall(PEERS);
  const call = page.getByRole('button', { name: 'Позвать' });
  await expect.element(call).not.toBeInTheDocument();
  await press('Посмотреть список');
  await press('Разрешить этим участникам');
  await expect.element(call).toBeVisible();
});

it('invites whoever is not in the group yet, and says why that fails', async () => {
  showCall(PEERS);
  await press('Добавить участника');
  const panel = page.getByRole('region', { name: 'Добавить участника' });
  expect(panel.getByRole('listitem').elements()).toHaveLength(1);
  await panel.getByRole('button', { name: 'Анна' }).click();
  await expect.element(panel.getByRole('alert')).toHaveTextContent('Нет связи с сервером');
  flushSync(() => useSession.getState().setMucMembers(ROOM, [{ jid: ME, affiliation: 'member' }]));
  await expect.element(panel).not.toBeInTheDocument();
});

it('leads into the call, out of it while that takes time, and back to its window', async () => {
  expect(document.querySelector('button')).toBeNull();
  flushSync(() => useSession.getState().setMucJoined(ROOM, true));
  flushSync(() => {
    // Two devices of one person.
    for (const nick of ['papa·aaa4', 'papa·aaa5']) {
      useSession.getState().setMucOccupant(ROOM, nick, true, PAPA);
      useSession.getState().setMucCallState(ROOM, nick, true, false);
    }
  });
  await press('Войти в звонок, участников: 2');
  await expect.element(page.getByText('Нет связи с сервером')).toBeVisible();
  flushSync(() => useRoomCall.setState({ joiningRoom: ROOM }));
  await expect.element(page.getByRole('button', { name: 'Не входить в звонок' })).toBeVisible();
  useRoomCall.setState({ joiningRoom: null });
  showCall(PEERS);
  await press('В чат – звонок продолжается');
  await press('Вернуться к звонку');
  await expect.element(page.getByRole('dialog')).toBeVisible();
});

it('leaves the calls of cabins to them', () => {
  showCall(PEERS, { room: bareJid('music-1@groups.household.test') });
  expect(document.querySelector('audio, .group-call')).toBeNull();
});
