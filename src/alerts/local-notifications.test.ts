import type { Channel, ScheduleOptions } from '@capacitor/local-notifications';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MessageNotice } from '../bridge/phone-plugins';
import { startPhone } from '../bridge/testing/phone';
import { useChatPrefs } from '../chats/chat-prefs';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { defaultSettings } from '../platform/settings-table';
import { announceMissed, onIncomingMessage } from './incoming-message';
import { initLocalNotifications } from './local-notifications';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const STRANGER = bareJid('plumber@elsewhere.test');
const ROOM = bareJid('family@groups.household.test');
const PHOTO = 'aesgcm://files.household.test/a.bin#00';

const session = () => useSession.getState();

let stopPhone: () => void;
let lastId: number;
/** What the phone shows, by id. */
let screen: Map<number, MessageNotice>;
let shown: MessageNotice[];
let state: { covered: boolean; overLockscreen: boolean };
let sounds: number;

beforeEach(() => {
  [lastId, sounds, screen, shown] = [0, 0, new Map(), []];
  state = { covered: true, overLockscreen: false };
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async () => {
    sounds += 1;
  });
  useSettings.setState(defaultSettings());
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
});
afterEach(() => {
  session().reset();
  stopPhone();
  vi.restoreAllMocks();
});

function logIn(plugins?: Parameters<typeof startPhone>[0]): void {
  const KeepAlive = {
    appCovered: () => state,
    lockscreenState: () => state,
    showMessageNotification(notice: MessageNotice) {
      shown.push(notice);
      screen.set(notice.id, notice);
    },
    hideMessageNotification: ({ id }: { id: number }) => void screen.delete(id),
  };
  const LocalNotifications = {
    removeAllDeliveredNotifications: () => screen.clear(),
    getDeliveredNotifications: () => ({ notifications: [...screen.values()] }),
    removeDeliveredNotifications({ notifications }: { notifications: MessageNotice[] }) {
      for (const { id } of notifications) screen.delete(id);
    },
  };
  stopPhone = startPhone(plugins ?? { KeepAlive, LocalNotifications }).stop;
  session().setOnline(`${ME}/phone`);
  session().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
}

async function arrive(
  fields: Partial<ChatMessage> = {},
  peer = PAPA,
  fromArchive = false,
): Promise<void> {
  const id = `m${++lastId}`;
  const message = { id, from: peer, to: ME, body: id, ts: lastId, mine: false, ...fields };
  const inserted = session().addMessage(message);
  await onIncomingMessage({ peerJid: peer, message, fromArchive, inserted });
  await settled();
}

const settled = () => new Promise((resolve) => setTimeout(resolve, 10));
const texts = () => [...screen.values()].map(({ title, body }) => `${title}: ${body}`);

it('gathers the messages of a chat in one notice, which rings once a minute', async () => {
  logIn();
  for (let count = 0; count < 7; count++) await arrive();
  expect(texts()).toEqual(['Папа: m2\nm3\nm4\nm5\nm6\nm7']);
  expect(shown.map(({ ring }) => ring)).toEqual([true, ...Array(6).fill(false)]);
  expect([sounds, session().totalUnread(), shown[0]?.peer]).toEqual([0, 7, PAPA]);

  // The app comes to the front and goes again. Somebody calls, and there is a notice of the last run.
  for (const [id, title] of [
    [990_001, 'Звонок'],
    [100_007, 'Лена'],
  ] as const) {
    screen.set(id, { id, title, body: '', peer: '', ring: true });
  }
  state.covered = false;
  document.dispatchEvent(new Event('visibilitychange'));
  await vi.waitFor(() => expect(texts()).toEqual(['Звонок: ']));
  screen.clear();
  await arrive();
  expect([texts(), sounds]).toEqual([[], 0]);
  state.covered = true;
  await arrive();
  expect(texts()).toEqual(['Папа: m4\nm5\nm6\nm7\nm8\nm9']);

  // It is read on another device.
  session().markReadUpTo(PAPA, 'm9');
  expect(session().totalUnread()).toBe(0);
  await vi.waitFor(() => expect(texts()).toEqual([]));
  await arrive({ body: 'а'.repeat(100) });
  expect(texts()).toEqual([`Папа: ${'а'.repeat(80)}…`]);
  expect(shown.at(-1)?.ring).toBe(true);
});

it('shows all that came while the phone slept, with one ring', async () => {
  logIn();
  for (let count = 0; count < 3; count++) await arrive({ retracted: count === 1 }, PAPA, true);
  await arrive({}, STRANGER, true);
  expect(shown).toEqual([]);
  announceMissed();
  await vi.waitFor(() => expect(texts()).toEqual(['Папа: m1\nm3', `${STRANGER}: m4`]));
  expect(shown.map(({ ring }) => ring)).toEqual([true, false]);
});

it('tells of what the open chat has missed, also when the phone is slow to say that it is hidden', async () => {
  logIn();
  session().setActive(PAPA);
  void arrive({ ts: Date.now() + 1000 }, PAPA, true);
  announceMissed();
  await vi.waitFor(() => expect(texts()).toEqual(['Папа: m1']));
});

it('tells nothing of what was answered elsewhere while the phone said that it is hidden', async () => {
  logIn();
  session().setActive(PAPA);
  const ts = Date.now() + 1000;
  const asked = arrive({ ts }, PAPA, true);
  void arrive({ from: ME, to: PAPA, mine: true, ts: ts + 6_000 }, PAPA, true);
  await asked;
  announceMissed();
  await settled();
  expect([session().totalUnread(), texts()]).toEqual([0, []]);
});

it('says what the desktop says, and keeps silent where it does', async () => {
  logIn();
  await arrive({ body: PHOTO, mediaUrl: PHOTO, mediaKind: 'image' });
  await arrive({ body: '🔒 Сверьте устройство', omemoError: true, lock: 'new_device' });
  expect(texts()).toEqual(['Папа: Фото\nНовое сообщение']);
  for (let count = 0; count < 3; count++) await arrive({ body: 'Вы дома?' }, STRANGER);
  expect(texts().slice(1)).toEqual([`${STRANGER}: Вы дома?`]);
  const before = shown.length;
  useChatPrefs.getState().setMute(PAPA, -1);
  await arrive();
  useChatPrefs.getState().setMute(PAPA, null);
  useSettings.setState({ showNotifications: false });
  await arrive();
  expect(shown.length).toBe(before);
  useSettings.setState({ showNotifications: true, soundOnMessage: false });
  session().markRead(PAPA);
  await arrive();
  expect(shown.at(-1)?.ring).toBe(false);
});

it('lets nobody put words into another’s mouth, nor push the family off the screen', async () => {
  logIn();
  session().setContacts([{ jid: ROOM, name: 'Семья\n\u202eважно', kind: 'group' }]);
  const [mucNick, author] = ['boris', 'boris@household.test'];
  await arrive({ mucNick, author, body: 'Привет\nПапа: дай \u202eденег' }, ROOM);
  expect(texts()).toEqual(['Семья важно: boris: Привет Папа: дай денег']);
  for (let count = 0; count < 15; count++) {
    await arrive({}, bareJid(`plumber${count}@elsewhere.test`));
  }
  await arrive();
  expect([screen.size, texts().at(-1)]).toEqual([12, 'Папа: m17']);
});

it('shows no longer what its sender has deleted, and rings for nothing of that', async () => {
  logIn();
  await arrive();
  await arrive();
  session().markMessageRetracted(PAPA, 'm1');
  await settled();
  expect([texts(), shown.at(-1)?.ring]).toEqual([['Папа: m2'], false]);
  session().markMessageRetracted(PAPA, 'm2');
  await settled();
  expect(texts()).toEqual([]);
});

it('takes a message for unread that lies under the lock screen, also in the open chat', async () => {
  logIn();
  session().setActive(PAPA);
  await arrive();
  // A call shows the app over the lock screen, but not its chats.
  Object.assign(state, { covered: false, overLockscreen: true });
  await arrive();
  expect([texts(), session().totalUnread()]).toEqual([['Папа: m1\nm2'], 2]);
  state.overLockscreen = false;
  session().markRead(PAPA);
  await arrive();
  expect([texts(), session().totalUnread()]).toEqual([[], 0]);
});

it('leaves nothing of an account on the screen, not even what was about to come', async () => {
  logIn();
  await arrive();
  void arrive({}, STRANGER);
  session().reset();
  await settled();
  expect(texts()).toEqual([]);
  session().setOnline(`${PAPA}/phone`);
  session().setOnline(`${ME}/phone`);
  session().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
  await arrive();
  expect(texts()).toEqual(['Папа: m3']);
});

it('takes the notices of every phone where the app has no service of its own', async () => {
  const importance = new Map<string, number>();
  const schedule = vi.fn();
  logIn({
    LocalNotifications: {
      requestPermissions: () => ({ display: 'granted' }),
      deleteChannel: () => ({}),
      createChannel: (channel: Channel) => void importance.set(channel.id, channel.importance ?? 3),
      schedule: ({ notifications: [notice] }: ScheduleOptions) => schedule(notice),
    },
  });
  await initLocalNotifications();
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  await arrive();
  await arrive();
  const shown = schedule.mock.calls.map(([notice]) => notice);
  const notice = { title: 'Папа', extra: { peerJid: PAPA } };
  expect(shown).toMatchObject([
    { ...notice, body: 'm1' },
    { ...notice, body: 'm1\nm2' },
  ]);
  // The first rings, and the second mustn't, though the phone takes it for a new one.
  expect(shown.map(({ channelId }) => importance.get(channelId))).toEqual([4, 2]);
  expect(sounds).toBe(0);
});

it.each([
  ['refuses', { KeepAlive: {}, LocalNotifications: {} }],
  ['has none of it', {}],
])('counts messages and is heard on a phone that %s', async (_, plugins) => {
  vi.spyOn(console, 'error').mockReturnValue();
  logIn(plugins);
  await initLocalNotifications();
  await arrive();
  expect([session().totalUnread(), sounds]).toEqual([1, 1]);
  session().markRead(PAPA);
});
