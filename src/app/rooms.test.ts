import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useChatPrefs } from '../chats/chat-prefs';
import { liveRoom } from '../chats/live-rooms';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { getXmpp } from '../session/runtime';
import { connectPeer, householdAccounts, sharedServer } from '../session/testing';
import {
  absenceFrom,
  callBack,
  contactOf,
  createMucRoom,
  hasNoDevices,
  inviteToRoom,
  isMucSendReady,
  leave,
  logIn,
  messagesWith,
  moderateMessage,
  removeFromRoom,
  roomCallManager,
  sendChatMessage,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

type Client = Awaited<ReturnType<typeof openClientFrame>>['client'];

beforeEach(startClient);
afterEach(leave);

it('lets all members read, also who was away, and nobody who was removed', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  const server = await sharedServer();
  await server.addContacts(olya.user, [{ jid: mama.jid, name: 'Мама' }]);
  const papasFrame = await openClientFrame();
  const olyasFrame = await openClientFrame();
  const [papas, olyas] = [papasFrame.client, olyasFrame.client];
  await Promise.all([logIn(mama), papas.logIn(papa), olyas.logIn(olya)]);

  const room = await createMucRoom(`Семья ${mama.user}`);
  const chat = { jid: room };
  const bodies = (client: Pick<Client, 'messagesWith'>) =>
    client.messagesWith(chat).map(({ body }) => body);
  const enter = async (client: Client) => {
    await vi.waitFor(() => expect(client.isMucSendReady(room)).toBe(true), LIMIT);
    client.approveMembers(room);
  };
  await inviteToRoom(room, papa.jid);
  await inviteToRoom(room, olya.jid);
  await Promise.all([papas, olyas].map(enter));
  expect(papas.contactOf(room)).toMatchObject({ name: `Семья ${mama.user}`, kind: 'group' });

  expect(await sendChatMessage(room, 'Всем привет')).toBe('sent');
  await vi.waitFor(() => expect(bodies(papas)).toEqual(['Всем привет']), LIMIT);
  await vi.waitFor(() => expect(bodies(olyas)).toEqual(['Всем привет']), LIMIT);

  // Папа writes while Оля is away, and is gone before she is back.
  await olyas.leave();
  expect(await papas.sendChatMessage(room, 'Ужин в семь')).toBe('sent');
  await vi.waitFor(() => expect(messagesWith(chat)).toHaveLength(2), LIMIT);
  await papas.leave();
  await olyas.logIn(olya);
  await vi.waitFor(() => expect(bodies(olyas)).toEqual(['Всем привет', 'Ужин в семь']), LIMIT);

  const sealedFor: (string | undefined)[] = [];
  getXmpp()?.on('stanza', (stanza) => {
    const keys = stanza.getChild('encrypted')?.getChild('header')?.getChildren('key') ?? [];
    sealedFor.push(...keys.map(({ attrs }) => attrs.jid));
  });
  await removeFromRoom(room, papa.jid);
  expect(await sendChatMessage(room, 'Подарок папе спрятан')).toBe('sent');
  await vi.waitFor(() => expect(bodies(olyas)).toHaveLength(3), LIMIT);
  expect(new Set(sealedFor)).toEqual(new Set([mama.jid, olya.jid]));
  await papas.logIn(papa);
  await vi.waitFor(() => expect(papas.absenceFrom(room)).toBe('members'), LIMIT);
  expect(bodies(papas)).not.toContain('Подарок папе спрятан');

  // Somebody else brings him back, and Оля has agreed to him only before that.
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(olyas.contactOf(room)?.mucMembers).toHaveLength(3), LIMIT);
  expect(await olyas.sendChatMessage(room, 'Он снова здесь?')).toBe('queued');
  papasFrame.remove();
  olyasFrame.remove();
});

it('keeps a message for a member whose devices are unknown, and says so', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await connectPeer(papa);
  await phone.iqCaller.request(closedDeviceList());
  await logIn(mama);
  const room = await createMucRoom(`Вдвоём ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  void sendChatMessage(room, 'Купи хлеба');
  const message = () => messagesWith({ jid: room })[0];
  await vi.waitFor(() => {
    expect(message()).toMatchObject({
      receipt: 'sending',
      sendError: `Список устройств участника группы не прочитан: ${papa.jid}. Сообщение не отправлено.`,
    });
  }, LIMIT);
  expect(hasNoDevices(papa.jid)).toBe(true);
  await phone.stop();

  const papas = await openClientFrame();
  await papas.client.logIn(papa);
  await vi.waitFor(() => expect(message()?.receipt).toBeUndefined(), LIMIT);
  await vi.waitFor(() => {
    const texts = papas.client.messagesWith({ jid: room }).map(({ body }) => body);
    expect(texts).toEqual(['Купи хлеба']);
  }, LIMIT);
  papas.remove();
});

it('lets its owner remove what somebody else has written, and nobody else', async () => {
  const { mama, papa } = await householdAccounts();
  const frame = await openClientFrame();
  const papas = frame.client;
  await Promise.all([logIn(mama), papas.logIn(papa)]);
  const room = await createMucRoom(`Вдвоём ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(papas.isMucSendReady(room)).toBe(true), LIMIT);
  papas.approveMembers(room);
  const bodies = () => messagesWith({ jid: room }).map(({ body }) => body);
  await sendChatMessage(room, 'Ужин в семь');
  await vi.waitFor(() => expect(papas.messagesWith({ jid: room })).toHaveLength(1), LIMIT);
  await papas.sendChatMessage(room, 'Ой');
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин в семь', 'Ой']), LIMIT);

  const [dinner, slip] = messagesWith({ jid: room });
  await expect(papas.moderateMessage(room, dinner?.id ?? '')).rejects.toThrow('Не хватает прав');
  await moderateMessage(room, slip?.id ?? '');
  expect(bodies()).toEqual(['Ужин в семь']);
  frame.remove();
});

it('asks before it enters the second group of one person', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const invite = async (name: string) => {
    const room = await createMucRoom(`${name} ${mama.user}`);
    await inviteToRoom(room, papa.jid);
    return room;
  };
  const isIn = (room: BareJid) =>
    vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  await isIn(await invite('Семья'));
  const [cottage, school] = [await invite('Дача'), await invite('Школа')];
  const asked = () => papas.client.openInvitations().map(({ name }) => name.split(' ')[0]);
  await vi.waitFor(() => expect(asked()).toEqual(['Дача', 'Школа']), LIMIT);
  const [toCottage, toSchool] = papas.client.openInvitations();
  if (toCottage) papas.client.acceptInvitation(toCottage);
  await isIn(cottage);
  if (toSchool) await papas.client.declineInvitation(toSchool);
  await vi.waitFor(() => expect(contactOf(school)?.mucMembers).toHaveLength(1), LIMIT);
  expect([asked(), papas.client.contactOf(school)]).toEqual([[], undefined]);
  papas.remove();
});

it('stays out of a room that was left, also on a device that finds the invitation', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const isIn = (room: BareJid) =>
    vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  const room = await createMucRoom(`Дача ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  await isIn(room);
  papas.client.deleteChat(room);
  await vi.waitFor(() => expect(contactOf(room)?.mucMembers).toHaveLength(1), LIMIT);

  await papas.client.leave();
  for (const key of Object.keys(localStorage)) {
    if (/invite|sync/.test(key) && key.includes(papa.jid)) localStorage.removeItem(key);
  }
  await papas.client.logIn(papa);
  const other = await createMucRoom(`Школа ${mama.user}`);
  await inviteToRoom(other, papa.jid);
  await vi.waitFor(() => expect(papas.client.openInvitations()).toHaveLength(1), LIMIT);
  expect(papas.client.contactOf(room)).toBeUndefined();
  papas.remove();
});

it('takes a group off the list that was left on another device, and keeps its past', async () => {
  const { mama } = await householdAccounts();
  await logIn(mama);
  const [school, dacha] = [
    await createMucRoom(`Школа ${mama.user}`),
    await createMucRoom(`Дача ${mama.user}`),
  ];
  await sendChatMessage(dacha, 'Купи хлеба');
  const { isArchived } = useChatPrefs.getState();
  const bookmark = (jid: string) => xml('conference', { jid, autojoin: 'true' });
  const phone = await connectPeer(mama);
  const note = (rooms: string[]) => {
    const storage = xml('storage', { xmlns: NS.BOOKMARKS }, rooms.map(bookmark));
    const query = xml('query', { xmlns: NS.PRIVATE }, storage);
    return phone.iqCaller.request(xml('iq', { type: 'set' }, query));
  };

  // While this device hears of it, and talks there.
  await roomCallManager.join(school, { silent: true });
  await note([dacha]);
  const left = xml('left', { xmlns: NS.OWN_ROOMS, jid: school });
  await phone.send(xml('message', { to: mama.jid }, left));
  await vi.waitFor(() => expect([school, dacha].map(isArchived)).toEqual([true, false]), LIMIT);
  await vi.waitFor(() => expect(roomCallManager.snapshot()).toBeNull(), LIMIT);

  // While it is away.
  await leave();
  await note([]);
  await logIn(mama);
  await vi.waitFor(() => expect(isArchived(dacha)).toBe(true), LIMIT);
  expect(messagesWith({ jid: dacha }).at(-1)?.body).toBe('Купи хлеба');

  await leave();
  await note([dacha]);
  await logIn(mama);
  await vi.waitFor(() => expect(isArchived(dacha)).toBe(false), LIMIT);
  await phone.stop();
});

it('follows the server into the chat of a circle, and back when somebody calls', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn(papa)]);
  const people = [mama, papa].map(({ user }) => ({ user, name: user }));
  const room = bareJid(await (await sharedServer()).addCircle('Круг', people));
  const isIn = (client: Pick<Client, 'isMucSendReady' | 'contactOf'>) =>
    vi.waitFor(() => {
      expect(client.isMucSendReady(room)).toBe(true);
      expect(client.contactOf(room)?.name).toBe('Круг');
    }, LIMIT);
  await Promise.all([isIn({ isMucSendReady, contactOf }), isIn(papas.client)]);

  papas.client.deleteChat(room);
  await vi.waitFor(() => expect(liveRoom(room).occupants.size).toBe(1), LIMIT);
  await callBack(room, papa.jid);
  await isIn(papas.client);
  papas.remove();
});

it('says nothing of its groups when the server goes down', async () => {
  const { mama } = await householdAccounts();
  const server = await sharedServer();
  await logIn(mama);
  const room = await createMucRoom(`Семья ${mama.user}`);
  const codes = ['110', '332'].map((code) => xml('status', { code }));
  const goodbye = { from: `${room}/${mama.user}`, to: mama.jid, type: 'unavailable' };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await server.deliver(String(xml('presence', goodbye, xml('x', { xmlns: NS.MUC_USER }, codes))));
  await expect.poll(() => absenceFrom(room)).toBe('failed');
  await server.closeSessions(mama.user, 'system-shutdown');
  await expect.poll(() => useSession.getState().conn).not.toBe('online');
  vi.advanceTimersByTime(4000);
  vi.useRealTimers();
  expect(document.querySelector('.toast')).toBeNull();
});

function closedDeviceList(): XmlElement {
  const node = 'eu.siacs.conversations.axolotl.devicelist';
  const field = (name: string, value: string) =>
    xml('field', { var: name }, xml('value', null, value));
  const options = xml(
    'x',
    { xmlns: NS.DATA_FORMS, type: 'submit' },
    field('FORM_TYPE', `${NS.PUBSUB}#publish-options`),
    field('pubsub#access_model', 'whitelist'),
  );
  return xml(
    'iq',
    { type: 'set' },
    xml(
      'pubsub',
      { xmlns: NS.PUBSUB },
      xml('publish', { node }, xml('item', null, xml('list', { xmlns: NS.OMEMO }))),
      xml('publish-options', null, options),
    ),
  );
}
