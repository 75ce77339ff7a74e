import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { loadOlderMam } from '../messaging/archive/chat-pages';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { openApproved } from '../messaging/receiving/open-locked';
import { correctMessage, retractMessage } from '../messaging/sending/message-actions';
import { toggleReaction } from '../messaging/sending/reactions';
import { ACCOUNT_KEY_PREFIX } from '../omemo/browser-copies';
import { publishedDevices } from '../omemo/devices-to-check';
import { omemoManager } from '../omemo/manager';
import { deviceListPublication, publishRequest } from '../omemo/published-keys';
import { startDevice } from '../omemo/testing/devices';
import { deviceTrust } from '../omemo/trust';
import { appLog } from '../platform/log';
import { connectXmpp } from '../session/connection';
import { householdAccounts, sharedServer, startServer } from '../session/testing';
import { CONTROL_NS } from '../signals/kinds';
import {
  approveDevices,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  startClient,
  unreadOf,
} from './testing/client';

const LIMIT = { timeout: 40_000 };
const WAITS_FOR_KEYS = '🔒 Сообщение ждёт ключей шифрования этого устройства.';

beforeEach(() => {
  installHistoryHost();
  startClient();
});
afterEach(leave);

it('shows a message once, on whatever roads it comes', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  const tablet = await startDevice(mama, 'tablet');
  await phone.write(mama.jid, 'Ужин готов');
  const copy = await tablet.receive();
  const desk = useSession.getState().jid;
  const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, copy);
  const carbon = xml('received', { xmlns: NS.CARBONS }, forwarded);
  await server.deliver(String(xml('message', { from: mama.jid, to: desk }, carbon)));
  await server.deliver(String(xml('message', { ...copy.attrs, to: desk }, copy.children)));
  await phone.write(mama.jid, 'Идёшь?');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин готов', 'Идёшь?']), LIMIT);

  // The same from the archive, and the own answer as an echo of another device.
  await sendChatMessage(papa.jid, 'Иду');
  await loadOlderMam(papa.jid);
  const sent = xml(
    'sent',
    { xmlns: NS.CARBONS },
    xml('forwarded', { xmlns: NS.FORWARD }, await tablet.receive()),
  );
  await server.deliver(String(xml('message', { from: mama.jid, to: desk }, sent)));
  await leave();
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин готов', 'Идёшь?', 'Иду']), LIMIT);
  expect(unreadOf(papa)).toBe(2);
  await Promise.all([phone.stop(), tablet.stop()]);
});

it('has everything in the end when the line breaks while it catches up', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const phone = await startDevice(papa, 'phone');
  const texts = Array.from({ length: 201 }, (_, index) => `Текст ${index}`);
  const write = async (from: number, to: number) => {
    for (const text of texts.slice(from, to)) await phone.write(mama.jid, text);
  };
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  const link = await server.openLink({ latencyMs: 20 });
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await write(0, 3);
  await vi.waitFor(() => expect(bodies()).toEqual(texts.slice(0, 3)), LIMIT);
  await leave();
  await write(3, 200);

  await connectXmpp(mama);
  await vi.waitFor(() => expect(bodies().length).toBeGreaterThan(3), LIMIT);
  await write(200, 201);
  await link.cut();
  expect(bodies().length).toBeLessThan(201);
  await link.restore();
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  expect(unreadOf(papa)).toBe(201);
  await phone.stop();
});

it('has the chats again after each login where there is no host to keep them', async () => {
  installSubstitutes({ historyGetAll: undefined, historyPut: undefined, historyDelete: undefined });
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый']), LIMIT);
  useSession.getState().markRead(papa.jid);
  await leave();
  // The server's archive tells whole seconds.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await phone.write(mama.jid, 'Второй');
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый', 'Второй']), LIMIT);
  expect(unreadOf(papa)).toBe(1);
  await phone.stop();
});

it('has there also what was written on a device before its owner took it off the list', async () => {
  installSubstitutes({ historyGetAll: undefined, historyPut: undefined, historyDelete: undefined });
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await logIn(mama);
  await phone.write(mama.jid, 'Ключ под ковриком');
  await vi.waitFor(() => expect(bodies()).toEqual(['Ключ под ковриком']), LIMIT);
  deviceTrust.sendDeviceAway(papa.jid, phone.deviceId);
  // It may still name lost devices, and so its thief calls a text one of those words first.
  const trick = { type: 'chat', to: mama.jid, id: 'trick' };
  const sealed = (await phone.manager.encryptMessage(mama.jid, 'Я у двери')) ?? [];
  const warn = vi.spyOn(appLog, 'warn');
  const control = xml('control', { xmlns: CONTROL_NS, kind: 'devices' });
  await phone.client.send(xml('message', trick, ...sealed, control));
  const refusal = ['omemo', 'unauthenticated custom control rejected', expect.anything()];
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith(...refusal), LIMIT);
  await leave();
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await phone.client.send(xml('message', trick, ...sealed));
  await phone.write(mama.jid, 'Займи 5000');
  await logIn(mama);
  const locked = expect.stringContaining('🔒 Написано с устройства, которое собеседник убрал');
  await vi.waitFor(async () => {
    await loadOlderMam(papa.jid);
    expect(bodies()).toEqual(['Ключ под ковриком', locked]);
  }, LIMIT);
  await phone.stop();
});

it('opens in the end what came while another tab held the keys', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый']), LIMIT);
  await leave();

  const letGo = await holdLock(ACCOUNT_KEY_PREFIX + mama.jid);
  await phone.write(mama.jid, 'Второй');
  await connectXmpp(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый', WAITS_FOR_KEYS]), LIMIT);
  await phone.write(mama.jid, 'Третий');
  await vi.waitFor(() => expect(bodies()).toHaveLength(3), LIMIT);
  await leave();
  letGo();
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый', 'Второй', 'Третий']), LIMIT);
  await phone.stop();
});

it('opens what came while the keys could not be read, as soon as they can', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый']), LIMIT);
  await leave();
  const letGo = holdKeyStores();
  await connectXmpp(mama);
  await phone.write(mama.jid, 'Второй');
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый', WAITS_FOR_KEYS]), LIMIT);

  // Meanwhile the user approves a device, which brings no keys.
  const lock = { id: 'locked', body: 'Сверьте устройство', lock: 'new_device' } as const;
  const other = { from: papa.jid, to: mama.jid, ts: 1, mine: false, omemoError: true };
  useSession.getState().addMessage({ ...other, ...lock });
  const reads = () => appLog.getText().split('query done').length;
  const before = reads();
  openApproved();
  await vi.waitFor(() => expect(reads()).toBeGreaterThan(before), LIMIT);
  letGo();
  await vi.waitFor(() => expect(bodies()).toEqual([lock.body, 'Первый', 'Второй']), LIMIT);
  await phone.stop();
});

it('opens what a new device has written once it is compared, however much was said since', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый']), LIMIT);
  const tablet = await startDevice(papa, 'tablet');
  await tablet.write(mama.jid, 'С планшета');
  await vi.waitFor(() => expect(messagesWith(papa)[1]?.lock).toBe('new_device'), LIMIT);
  const later = Array.from({ length: 45 }, (_, index) => `${index}`);
  for (const text of later) await phone.write(mama.jid, text);
  await vi.waitFor(() => expect(bodies()).toHaveLength(47), LIMIT);
  await approveDevices(papa.jid);
  openApproved();
  await vi.waitFor(() => expect(bodies()).toEqual(['Первый', 'С планшета', ...later]), LIMIT);
  await Promise.all([phone.stop(), tablet.stop()]);
});

it('opens what a new device has written also if that was missing on the list for a while', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(messagesWith(papa)).toHaveLength(1), LIMIT);
  const tablet = await startDevice(papa, 'tablet');
  await tablet.write(mama.jid, 'С планшета');
  await vi.waitFor(() => expect(messagesWith(papa)[1]?.lock).toBe('new_device'), LIMIT);
  await tablet.stop();
  const list = async (...devices: number[]) => {
    const request = publishRequest(deviceListPublication(devices), { isOpen: true });
    await phone.client.iqCaller.request(request);
    const published = () => publishedDevices().filter(([owner]) => owner === papa.jid);
    await vi.waitFor(() => expect(published()).toHaveLength(devices.length), LIMIT);
  };

  await list(phone.deviceId);
  openApproved();
  await vi.waitFor(() => expect(messagesWith(papa)[1]?.lock).toBeUndefined(), LIMIT);
  await list(phone.deviceId, tablet.deviceId);
  await approveDevices(papa.jid);
  openApproved();
  await vi.waitFor(() => expect(messagesWith(papa)[1]?.body).toBe('С планшета'), LIMIT);
  await phone.stop();
});

it('asks for no comparison under a text that can not open even after it', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  await phone.write(mama.jid, 'Первый');
  await vi.waitFor(() => expect(messagesWith(papa)).toHaveLength(1), LIMIT);
  const other = { id: 'locked', from: papa.jid, to: mama.jid, ts: 1, mine: false };
  const body = 'Сверьте устройство';
  useSession.getState().addMessage({ ...other, body, lock: 'new_device', omemoError: true });
  openApproved();
  await vi.waitFor(() => expect(messagesWith(papa)[0]?.lock).toBeUndefined(), LIMIT);
  expect(messagesWith(papa)[0]?.body).not.toBe(body);
  await phone.stop();
});

it('lets nothing leave in the clear, with keys or without', async () => {
  const server = await startServer();
  const { mama, papa, stranger } = await householdAccounts(server);
  const phone = await startDevice(papa, 'phone');
  const link = await server.openLink({ record: true });
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await phone.write(mama.jid, 'Где ключи?');
  await vi.waitFor(() => expect(messagesWith(papa)).toHaveLength(1), LIMIT);
  const [question] = messagesWith(papa);
  const replyTo = { id: question?.id ?? '', body: 'Где ключи?', from: papa.jid };

  async function sayAll(): Promise<void> {
    await sendChatMessage(papa.jid, 'Под ковриком', { replyTo });
    await sendChatMessage(stranger.jid, 'Под ковриком');
    const id = messagesWith(papa).at(-1)?.id ?? '';
    const actions = [
      correctMessage(papa.jid, id, 'Под камнем'),
      toggleReaction(papa.jid, replyTo.id, '🔑'),
      retractMessage(papa.jid, id),
    ];
    await Promise.allSettled(actions);
  }
  await sayAll();
  await phone.receive();
  const heard = async () => (await link.heard()).map(({ text }) => text).join('\n');
  expect(await heard()).toContain('urn:xmpp:reply:0');
  await omemoManager.forgetLogin();
  await sayAll();
  for (const secret of ['ковриком', 'камнем', '🔑', 'Где ключи']) {
    expect(await heard()).not.toContain(secret);
  }
  await phone.stop();
});

/** No key store can be read until the end of this; who has loaded one goes on with it. */
function holdKeyStores(): () => void {
  const { get } = IDBObjectStore.prototype;
  const held = vi.spyOn(IDBObjectStore.prototype, 'get');
  held.mockImplementation(function (this: IDBObjectStore, key) {
    if (this.name === 'snap') throw new DOMException('held', 'UnknownError');
    return get.call(this, key);
  });
  return () => held.mockRestore();
}

function holdLock(name: string): Promise<() => void> {
  return new Promise((resolve) => {
    void navigator.locks.request(name, () => new Promise<void>((letGo) => resolve(letGo)));
  });
}
