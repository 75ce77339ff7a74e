import type { Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { omemoManager } from '../omemo/manager';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { approve, startDevice, type TestDevice } from '../omemo/testing/devices';
import { deviceTrust, setDeviceTrust } from '../omemo/trust';
import { useSettings } from '../platform/settings';
import { householdAccounts } from '../session/testing';
import { openChat } from '../ui/parts/chat-view';
import {
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  loseSessions,
  messagesWith,
  sendChatMessage,
} from './testing/client';
import { openClientFrame } from './testing/frame';
import { drawApp } from './testing/screen';

const LIMIT = { timeout: 20_000 };

let root: Root;
const devices: TestDevice[] = [];

beforeEach(async () => {
  root = await drawApp();
  useSettings.setState({ omemoDeviceTrust: {} });
});

afterEach(async () => {
  root.unmount();
  useSettings.setState({ open: false });
  await Promise.all(devices.splice(0).map((device) => device.stop()));
  await leave();
  useSession.getState().reset();
  document.body.replaceChildren();
});

const start = async (...args: Parameters<typeof startDevice>) => {
  const device = await startDevice(...args);
  devices.push(device);
  return device;
};
const button = (name: string) => page.getByRole('button', { name, exact: true });

/** What the device's owner reads out, as the other one looks for it. */
async function fingerprintOf({ manager }: TestDevice) {
  const key = await manager.getFingerprint();
  return page.getByRole('listitem').filter({ hasText: key?.fingerprint });
}

it('sends what waited as soon as the only device of a contact is confirmed', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  await logIn(papa);
  openChat(mama.jid);
  await sendChatMessage(mama.jid, 'Ужин в семь');
  expect(await phone.read()).toBe('Ужин в семь');

  const tablet = await start(mama, 'tablet');
  await phone.stop();
  expect(await tablet.manager.purgeOtherOwnDevices()).toEqual([phone.deviceId]);
  await button('Сверить').click(LIMIT);
  const shown = await fingerprintOf(tablet);
  await expect.element(shown, LIMIT).toHaveTextContent('ждёт проверки');
  expect(await sendChatMessage(mama.jid, 'Ты где?')).toBe('queued');

  await shown.getByRole('button', { name: 'Отпечаток совпадает' }).click();
  expect(await tablet.read()).toBe('Ты где?');
  await expect.element(shown).toHaveTextContent('Проверено');
  await button('Готово').click();
  await expect.element(button('Сверить')).not.toBeInTheDocument();
});

it('opens what a new device of a contact has written, and only then says that it was read', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  await logIn(papa);
  openChat(mama.jid);
  const lastText = () => messagesWith(mama).at(-1)?.body;
  await phone.write(papa.jid, 'Купила ноутбук');
  await vi.waitFor(() => expect(lastText()).toBe('Купила ноутбук'), LIMIT);

  const laptop = await start(mama, 'laptop');
  await approve(laptop, phone);
  const marks: string[] = [];
  laptop.client.on('stanza', (stanza) => {
    const mark = stanza.getChild('displayed', NS.CHAT_MARKERS);
    if (mark) marks.push(mark.attrs.id ?? '');
  });
  for (const text of ['Это я', 'Пишу с него']) await laptop.write(papa.jid, text);
  await vi.waitFor(() => expect(lastText()).toContain('ждёт проверки отпечатка'), LIMIT);
  await phone.write(papa.jid, 'Читаешь?');
  await vi.waitFor(() => expect(lastText()).toBe('Читаешь?'), LIMIT);
  const [, first, second, last] = messagesWith(mama).map(({ id }) => id);

  await button('Сверить').click();
  const shown = await fingerprintOf(laptop);
  expect(marks.filter((id) => [first, second, last].includes(id))).toEqual([]);
  await shown.getByRole('button', { name: 'Отпечаток совпадает' }).click(LIMIT);
  await button('Готово').click();
  const texts = ['Купила ноутбук', 'Это я', 'Пишу с него', 'Читаешь?'];
  await vi.waitFor(() => expect(messagesWith(mama).map(({ body }) => body)).toEqual(texts), LIMIT);
  await vi.waitFor(() => expect(marks).toContain(last), LIMIT);
});

it('notices the new device of a group member who is no contact, and lets it in', async () => {
  const { papa, stranger: olya } = await householdAccounts();
  const plant = () => ({
    resolveMucOccupantJid: (_room: string, nick: string) => (nick === 'olya' ? olya : papa).jid,
  });
  const desk = await start(olya, 'desk', plant);
  await logIn(papa);
  const room = await createMucRoom(`Семья ${papa.user}`);
  await inviteToRoom(room, olya.jid);
  const enter = ({ client }: TestDevice) => {
    const details = xml('x', { xmlns: NS.MUC }, xml('history', { maxstanzas: '0' }));
    return client.send(xml('presence', { to: `${room}/olya` }, details));
  };
  await enter(desk);
  openChat(room);
  await sendChatMessage(room, 'Ужин в семь');
  expect(await desk.read()).toBe('Ужин в семь');

  const phone = await start(olya, 'phone', plant);
  await enter(phone);
  await expect.element(button('Сверить'), LIMIT).toBeVisible();
  saveRoomRecipients(olya.jid, room, [papa.jid]);
  const sealed = await phone.manager.encryptMessage(room, 'Это я', { members: [papa.jid] });
  await phone.client.send(xml('message', { type: 'groupchat', to: room, id: 'm1' }, sealed));
  const lastText = () => messagesWith({ jid: room }).at(-1)?.body;
  await vi.waitFor(() => expect(lastText()).toContain('ждёт проверки отпечатка'), LIMIT);
  expect(await phone.read()).toBe('Это я');

  await button('Сверить').click();
  const shown = await fingerprintOf(phone);
  await shown.getByRole('button', { name: 'Отпечаток совпадает' }).click(LIMIT);
  await button('Готово').click();
  await vi.waitFor(() => expect(lastText()).toBe('Это я'), LIMIT);
  await sendChatMessage(room, 'Приходи');
  expect(await phone.read()).toBe('Приходи');
});

it('lets the own second device in after a look at its fingerprint', async () => {
  const { mama, papa } = await householdAccounts();
  await logIn(papa);
  const laptop = await start(papa, 'laptop');
  openChat(mama.jid);
  const tablet = await start(mama, 'tablet');
  await laptop.write(mama.jid, 'Я за ноутбуком');
  expect(await tablet.read()).toBe('Я за ноутбуком');
  const sentElsewhere = page.getByRole('log').getByText('Отправлено с другого вашего');
  await expect.element(sentElsewhere, LIMIT).toBeVisible();
  await button('Сверить').click(LIMIT);
  const shown = await fingerprintOf(laptop);
  await shown.getByRole('button', { name: 'Отпечаток совпадает' }).click(LIMIT);
  await expect.element(shown).toHaveTextContent('Проверено');
  const bodies = () => messagesWith(mama).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toEqual(['Я за ноутбуком']), LIMIT);

  await sendChatMessage(mama.jid, 'Иду');
  expect(await laptop.read()).toBe('Иду');

  // One that is still in use puts itself back.
  await laptop.stop();
  await shown.getByRole('button', { name: 'Убрать из списка на сервере' }).click();
  await button('Убрать').click();
  await expect.element(page.getByText('Других устройств в списке OMEMO нет.'), LIMIT).toBeVisible();
});

it('tells a new device who has been in the account before it, and writes to none that was sent away', async () => {
  const { mama, papa } = await householdAccounts();
  const thief = await start(papa, 'thief');
  await logIn(papa);
  const phone = await start(mama, 'phone');
  openChat(mama.jid);
  await expect
    .element(page.getByText('другие устройства вашего аккаунта: 1.'), LIMIT)
    .toBeVisible();
  await button('Посмотреть').click();
  const shown = await fingerprintOf(thief);
  await shown.getByRole('button', { name: 'Убрать из списка на сервере' }).click(LIMIT);
  await button('Убрать').click();
  // It puts itself back.
  const notice = page.getByText('которое вы убрали, всё ещё в вашем аккаунте');
  useSettings.setState({ open: false });
  await expect.element(notice, LIMIT).toBeVisible();
  await button('Посмотреть').click();
  await vi.waitFor(async () => {
    await button('Обновить список').click();
    await expect.element(shown, { timeout: 1_000 }).toHaveTextContent('Убрано владельцем');
  }, LIMIT);
  useSettings.setState({ open: false });
  await expect.element(notice).not.toBeInTheDocument();
  await expect.element(button('Сверить')).not.toBeInTheDocument();
  await sendChatMessage(mama.jid, 'Ключ под ковриком');
  expect(await phone.read()).toBe('Ключ под ковриком');
  expect(String(await thief.receive())).not.toContain(`rid="${thief.deviceId}"`);
});

it('asks nobody to let in a phone that its owner has sent away, and still can', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  await logIn(papa);
  openChat(mama.jid);
  const log = page.getByRole('log');
  await phone.write(papa.jid, 'Привет');
  await expect.element(log.getByText('Привет'), LIMIT).toBeVisible();
  deviceTrust.sendDeviceAway(mama.jid, phone.deviceId);
  await phone.write(papa.jid, 'Нашла телефон');
  await expect.element(log.getByText('Если оно снова у него, верните'), LIMIT).toBeVisible();
  await expect.element(button('Сверить')).not.toBeInTheDocument();

  await button('Устройства').click();
  const shown = await fingerprintOf(phone);
  await expect.element(shown, LIMIT).toHaveTextContent('Убрано владельцем');
  await shown.getByRole('button', { name: 'Вернуть' }).click();
  await button('Допустить').click();
  await shown.getByRole('button', { name: 'Отпечаток совпадает' }).click();
  await button('Готово').click();
  await expect.element(log.getByText('Нашла телефон'), LIMIT).toBeInTheDocument();
});

it('says which words come from a device that the user has refused', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(papa, 'phone');
  await logIn(mama);
  openChat(papa.jid);
  await phone.write(mama.jid, 'Телефон украли');
  await expect.element(page.getByRole('log').getByText('Телефон украли'), LIMIT).toBeVisible();
  setDeviceTrust(papa.jid, phone.deviceId, 'untrusted');
  await phone.write(mama.jid, 'Займи 5000');
  const bubble = page.getByRole('log').getByText('Займи 5000');
  await expect.element(bubble, LIMIT).toBeVisible();
  const warning = 'Пришло с устройства, которому вы не доверяете.';
  expect(page.getByRole('log').getByText(warning).elements()).toHaveLength(1);
  // Nor does the list of chats repeat them as if they were his.
  const row = page.getByRole('button', { name: 'Папа' }).first();
  await expect.element(row).toHaveTextContent(warning);
});

it('says what keeps a message locked, and opens it once the user has dealt with that', async () => {
  const { mama, papa } = await householdAccounts();
  const other = await openClientFrame();
  await other.client.logIn(mama);
  await logIn(papa);
  openChat(mama.jid);
  const bodies = () => messagesWith(mama).map(({ body }) => body);
  await other.client.sendChatMessage(papa.jid, 'Купи хлеба');
  await vi.waitFor(() => expect(bodies()).toEqual(['Купи хлеба']), LIMIT);

  const [device] = await omemoManager.listContactDevices(mama.jid);
  const trust = (level: 'blind' | 'untrusted') =>
    setDeviceTrust(mama.jid, device?.deviceId ?? 0, level);
  trust('untrusted');
  await loseSessions(mama.jid);
  await other.client.sendChatMessage(papa.jid, 'И молока');
  await button('Наладить шифрование').click(LIMIT);
  await expect.element(page.getByText('Нет доверенных устройств'), LIMIT).toBeVisible();
  trust('blind');
  await button('Наладить шифрование').click();
  await vi.waitFor(() => expect(bodies()).toEqual(['Купи хлеба', 'И молока']), LIMIT);
  other.remove();
});
