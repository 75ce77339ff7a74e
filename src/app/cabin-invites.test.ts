import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { encodeRoomInvite } from '../cabins/directory/invite';
import { handleEncryptedRoomInvite } from '../cabins/directory/received-invites';
import { type BareJid, bareJid } from '../common/jid';
import { omemoPlan } from '../omemo/plan';
import { runSteps } from '../platform/steps';
import { householdAccounts, sharedServer } from '../session/testing';
import {
  addContact,
  announceLinkCard,
  approveDevices,
  cabinName,
  createMusicRoom,
  inviteToCabin,
  leave,
  logIn,
  loseSessions,
  messagesWith,
  renameCabin,
  revokeRoomAccess,
  sendChatMessage,
  startClient,
  toasts,
  useCabins,
} from './testing/client';
import { openClientFrame, openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

type Client = Awaited<ReturnType<typeof openClientFrame>>['client'];

beforeEach(startClient);
afterEach(leave);

/** What a device knows of a cabin. */
const cabinOf = ({ useCabins }: Pick<Client, 'useCabins'>, room: BareJid) =>
  useCabins.getState().cabins.find(({ jid }) => jid === room);

type Device = { client: Pick<Client, 'toasts'> };

const noticesIn = ({ client }: Device) =>
  client.toasts().filter((text) => text.textContent?.startsWith('Приглашение'));

async function hasNotices(device: Device, names: string[]): Promise<void> {
  const shown = () => noticesIn(device).map((text) => text.textContent?.match(/«(.*)»/)?.[1]);
  await vi.waitFor(() => expect(shown()).toEqual(names), LIMIT);
}

it('tells all devices of two people what a cabin is called, and the server nothing', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink({ record: true });
  const tablet = await openDeviceFrame();
  const desktop = await openDeviceFrame();
  const phone = await openDeviceFrame();
  await Promise.all([
    logIn({ ...mama, wsUrl: link.wsUrl }),
    tablet.client.logIn(mama),
    desktop.client.logIn(papa),
    phone.client.logIn(papa),
  ]);
  for (const { jid } of [mama, papa]) {
    for (const approve of [
      approveDevices,
      ...[tablet, desktop, phone].map(({ client }) => client.approveDevices),
    ]) {
      await approve(jid);
    }
  }

  const room = await createMusicRoom('Баня у пруда', '4711');
  await inviteToCabin(room, 'Баня у пруда', papa.jid, '4711');
  const cabin = { jid: room, name: 'Баня у пруда', pin: '4711' };
  expect(cabinOf({ useCabins }, room)).toEqual({ ...cabin, members: [papa.jid] });
  const isKnown = (client: Client, members: BareJid[]) =>
    vi.waitFor(() => expect(cabinOf(client, room)).toEqual({ ...cabin, members }), LIMIT);
  await isKnown(tablet.client, [papa.jid]);
  await isKnown(desktop.client, []);
  await isKnown(phone.client, []);

  const heard = (await link.heard()).map(({ text }) => text).join('\n');
  expect(heard).toContain(room);
  expect(heard).not.toMatch(/Баня|4711/);
  for (const { remove } of [tablet, desktop, phone]) remove();
});

it('lists a cabin on a device that came later, and learns its name when an older one has compared it', async () => {
  const { mama, papa } = await householdAccounts();
  const mamas = await openDeviceFrame();
  const phone = await openDeviceFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  await mamas.client.approveDevices(papa.jid);
  await phone.client.logIn(papa);
  const room = await mamas.client.createMusicRoom('Баня', '4711');
  await mamas.client.inviteToCabin(room, 'Баня', papa.jid, '4711');
  const isCalled = (name: string) => {
    const read = () => phone.client.knownCabins().map(phone.client.cabinName);
    return vi.waitFor(() => expect(read()).toEqual([name]), LIMIT);
  };
  await isCalled('Каюта');
  await approveDevices(papa.jid);
  void runSteps(omemoPlan.trustChanged);
  await isCalled('Баня');
  expect(cabinOf(phone.client, room)?.pin).toBe('4711');

  // The invitation wasn't sealed for the phone, which shows nothing of it, and has it once it can.
  await mamas.client.approveDevices(papa.jid);
  await mamas.client.sendChatMessage(papa.jid, 'Приходи');
  const read = () => phone.client.messagesWith(mama).map(({ body }) => body);
  await vi.waitFor(() => expect(read()).toEqual(['Приходи']), LIMIT);
  expect(noticesIn(phone)).toEqual([]);
  const stop = phone.client.recoverWhileOpen(mama.jid);
  await hasNotices(phone, ['Баня']);
  stop();
  for (const { remove } of [mamas, phone]) remove();
});

it('tells the new name of a cabin to all devices of its owner, and with the next card to its members', async () => {
  const { mama, papa } = await householdAccounts();
  const tablet = await openDeviceFrame();
  const papas = await openDeviceFrame();
  await Promise.all([logIn(mama), tablet.client.logIn(mama), papas.client.logIn(papa)]);
  await Promise.all([approveDevices(mama.jid), tablet.client.approveDevices(mama.jid)]);
  const isCalled = ({ client }: { client: Client }, name: string) => {
    const read = () => client.knownCabins().map(client.cabinName);
    return vi.waitFor(() => expect(read()).toEqual([name]), LIMIT);
  };
  const room = await createMusicRoom('Баня');
  await inviteToCabin(room, 'Баня', papa.jid);
  await Promise.all([isCalled(tablet, 'Баня'), isCalled(papas, 'Баня')]);

  await renameCabin(room, 'Баня\n\u202eу пруда');
  await isCalled(tablet, 'Баня у пруда');
  await tablet.client.leave();
  await renameCabin(room, 'Сауна');
  await tablet.client.logIn(mama);
  await isCalled(tablet, 'Сауна');
  await announceLinkCard(true);
  await isCalled(papas, 'Сауна');

  // A guest names it for themselves alone.
  await papas.client.renameCabin(room, 'Парилка');
  await papas.client.announceLinkCard(true);
  await papas.client.sendChatMessage(mama.jid, 'Иду');
  await vi.waitFor(() => expect(messagesWith(papa)).toHaveLength(1), LIMIT);
  expect([cabinName(room), papas.client.cabinName(room)]).toEqual(['Сауна', 'Парилка']);

  // Whoever has left it hears of it no more.
  papas.client.deleteChat(room);
  await vi.waitFor(() => expect(papas.client.knownCabins()).toEqual([]), LIMIT);
  await renameCabin(room, 'Терраса');
  await announceLinkCard(true);
  await sendChatMessage(papa.jid, 'Жду');
  await vi.waitFor(() => expect(papas.client.messagesWith(mama)).toHaveLength(2), LIMIT);
  expect(papas.client.knownCabins()).toEqual([]);
  for (const { remove } of [tablet, papas]) remove();
});

it('tells of an invitation on every device until it is answered on one of them', async () => {
  const { mama, papa } = await householdAccounts();
  const desktop = await openDeviceFrame();
  const phone = await openDeviceFrame();
  await Promise.all([logIn(mama), desktop.client.logIn(papa), phone.client.logIn(papa)]);
  await approveDevices(papa.jid);
  await Promise.all([desktop.client.leave(), phone.client.leave()]);
  const invite = async (name: string) => {
    const room = await createMusicRoom(name);
    await inviteToCabin(room, name, papa.jid);
    return room;
  };

  const kitchen = await invite('Кухня');
  for (const device of [phone, desktop]) {
    await device.client.logIn(papa);
    await hasNotices(device, ['Кухня']);
  }
  await desktop.client.leave();
  await desktop.restart();
  await desktop.client.logIn(papa);
  await hasNotices(desktop, ['Кухня']);
  noticesIn(desktop)[0]?.click();
  await hasNotices(phone, []);
  const openCabin = () => desktop.client.useOpenCabin.getState().cabin?.room;
  await vi.waitFor(() => expect(openCabin()).toBe(kitchen), LIMIT);

  // What is closed while the phone is away isn't news for it either.
  await phone.client.leave();
  const bath = await invite('Баня');
  await hasNotices(desktop, ['Баня']);
  noticesIn(desktop)[0]?.parentElement?.querySelector<HTMLElement>('[title="Закрыть"]')?.click();
  await hasNotices(desktop, []);
  await phone.client.logIn(papa);
  await invite('Чердак');
  await hasNotices(phone, ['Чердак']);
  expect(cabinOf(phone.client, bath)?.name).toBe('Баня');
  for (const { remove } of [desktop, phone]) remove();
});

it('keeps the invitation of a stranger until they are a contact', async () => {
  const { mama: olya, stranger: papa } = await householdAccounts();
  const home = await openClientFrame();
  await Promise.all([logIn(olya), home.client.logIn(papa)]);
  const room = await createMusicRoom('Чай');
  await inviteToCabin(room, 'Чай', papa.jid);
  await addContact(papa.jid);
  await vi.waitFor(() => expect(home.client.requests()).toEqual([olya.jid]), LIMIT);
  expect(cabinOf(home.client, room)).toBeUndefined();
  await home.client.acceptSubRequest(olya.jid);
  await hasNotices(home, ['Чай']);
  expect(cabinOf(home.client, room)?.name).toBe('Чай');
  home.remove();
});

it('lets everybody who belongs to a cabin ask others in', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  await (await sharedServer()).addContacts(papa.user, [{ jid: olya.jid }]);
  await (await sharedServer()).addContacts(olya.user, [{ jid: papa.jid }]);
  const [papas, olyas] = [await openClientFrame(), await openClientFrame()];
  await Promise.all([logIn(mama), papas.client.logIn(papa), olyas.client.logIn(olya)]);
  const room = await createMusicRoom('Кухня');
  await inviteToCabin(room, 'Кухня', papa.jid);
  await hasNotices(papas, ['Кухня']);
  await vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  await papas.client.inviteToCabin(room, 'Кухня', olya.jid);
  await hasNotices(olyas, ['Кухня']);
  await vi.waitFor(() => expect(olyas.client.isMucSendReady(room)).toBe(true), LIMIT);

  // Who was taken out while away can be asked in again at once.
  await papas.client.leave();
  await revokeRoomAccess(room, papa.jid);
  await inviteToCabin(room, 'Столовая', papa.jid);
  await papas.client.logIn(papa);
  await hasNotices(papas, ['Столовая']);
  await vi.waitFor(() => expect(papas.client.isMucSendReady(room)).toBe(true), LIMIT);
  for (const { remove } of [papas, olyas]) remove();
});

it('takes each invitation once, and none that is older, or into a room elsewhere', async () => {
  const { mama, papa } = await householdAccounts();
  const mamas = await openClientFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  const room = await mamas.client.createMusicRoom('Кухня');
  await mamas.client.inviteToCabin(room, 'Кухня', papa.jid);
  const here = { client: { toasts } };
  await hasNotices(here, ['Кухня']);

  const last = Number(localStorage.getItem(`orvanta.room.invite:${papa.jid}:${room}`));
  const take = (name: string, issuedAt: number, to = room) => {
    const nonce = crypto.randomUUID();
    const parties = { sender: mama.jid, recipient: papa.jid };
    const text = encodeRoomInvite({ v: 1, ...parties, room: to, name, issuedAt, nonce });
    handleEncryptedRoomInvite(text, mama.jid, papa.jid, false);
  };
  take('Снова', last);
  take('Старая', last - 1);
  take('Чужая', last + 1, bareJid('music-1@groups.elsewhere.test'));
  take('Давно удалённая', last + 1, bareJid(`music-${mama.user}@groups.${mama.domain}`));
  take('Столовая', last + 1);
  await hasNotices(here, ['Столовая']);
  expect(useCabins.getState().cabins.map(({ name }) => name)).toEqual(['Столовая']);
  mamas.remove();
});

it('shows no trace of an invitation that had to wait for a look at its device', async () => {
  const { mama, papa } = await householdAccounts();
  const desktop = await openClientFrame();
  const tablet = await openDeviceFrame();
  await Promise.all([logIn(papa), desktop.client.logIn(mama)]);
  await desktop.client.sendChatMessage(papa.jid, 'Сейчас позову');
  const last = () => messagesWith(mama).at(-1);
  await vi.waitFor(() => expect(last()?.body).toBe('Сейчас позову'), LIMIT);

  await tablet.client.logIn(mama);
  const room = await tablet.client.createMusicRoom('Веранда');
  await tablet.client.inviteToCabin(room, 'Веранда', papa.jid);
  await vi.waitFor(() => expect(last()?.lock).toBe('new_device'), LIMIT);
  await approveDevices(mama.jid);
  void runSteps(omemoPlan.trustChanged);
  await hasNotices({ client: { toasts } }, ['Веранда']);
  await vi.waitFor(() => expect(messagesWith(mama)).toHaveLength(1), LIMIT);
  for (const { remove } of [desktop, tablet]) remove();
});

it('brings an invitation that did not open once more', async () => {
  const { mama, papa } = await householdAccounts();
  const mamas = await openClientFrame();
  await Promise.all([logIn(papa), mamas.client.logIn(mama)]);
  await mamas.client.sendChatMessage(papa.jid, 'Сейчас позову');
  await vi.waitFor(() => expect(messagesWith(mama)).toHaveLength(1), LIMIT);
  await sendChatMessage(mama.jid, 'Жду');
  await vi.waitFor(() => expect(mamas.client.messagesWith(papa)).toHaveLength(2), LIMIT);
  await loseSessions(mama.jid);
  const room = await mamas.client.createMusicRoom('Веранда');
  await mamas.client.inviteToCabin(room, 'Веранда', papa.jid);
  await hasNotices({ client: { toasts } }, ['Веранда']);
  expect(messagesWith(mama)).toHaveLength(2);
  mamas.remove();
});

it('lets somebody in who is taken out and asked back at once, however slow their line', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const papas = await openClientFrame();
  await Promise.all([logIn(mama), papas.client.logIn({ ...papa, wsUrl: link.wsUrl })]);
  const room = await createMusicRoom('Кухня');
  await inviteToCabin(room, 'Кухня', papa.jid);
  await hasNotices(papas, ['Кухня']);
  await link.setLatency(400);
  await revokeRoomAccess(room, papa.jid);
  await inviteToCabin(room, 'Столовая', papa.jid);
  await hasNotices(papas, ['Столовая']);
  await papas.client.cabinDirectory.refresh();
  expect(papas.client.isMucSendReady(room)).toBe(true);
  papas.remove();
});
