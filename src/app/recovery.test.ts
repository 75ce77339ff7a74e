import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getBridge, installSubstitutes } from '../bridge/bridge';
import { encodeRecoveryContent } from '../chats/recovery-content';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { recoverWhileOpen } from '../messaging/recovery/ask';
import { writeEnvelope } from '../omemo/envelope';
import { omemoManager } from '../omemo/manager';
import { approve, startDevice, type TestDevice } from '../omemo/testing/devices';
import { deviceTrust } from '../omemo/trust';
import { getLocalJid } from '../session/runtime';
import { householdAccounts, sharedServer, type TestAccount } from '../session/testing';
import {
  leave,
  logIn,
  loseSessions,
  messagesWith,
  sendChatMessage,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 30_000 };

const devices: TestDevice[] = [];

beforeEach(startClient);
afterEach(async () => {
  await Promise.all(devices.splice(0).map((device) => device.stop()));
  await leave();
});

async function start(account: TestAccount, name: string) {
  const device = await startDevice(account, name);
  devices.push(device);
  return device;
}

/** The next text that holds these words; devices say other things, too. */
async function readUntil(device: TestDevice, words: string): Promise<string> {
  const text = await device.read();
  return text?.includes(words) ? text : readUntil(device, words);
}

it.each(['here', 'there', 'on both sides'])(
  'brings back by itself what did not open after the sessions were lost %s',
  async (place) => {
    const { mama, papa } = await householdAccounts();
    const other = await openClientFrame();
    await other.client.logIn(papa);
    await logIn(mama);
    const heard = () => messagesWith(papa).flatMap(({ mine, body }) => (mine ? [] : body));
    const answered = () =>
      other.client.messagesWith(mama).flatMap(({ mine, body }) => (mine ? [] : body));
    const exchange = async (texts: readonly string[]) => {
      for (const text of texts) {
        await Promise.all([
          other.client.sendChatMessage(mama.jid, text),
          sendChatMessage(papa.jid, text),
        ]);
      }
    };
    await exchange(['Привет']);
    await vi.waitFor(() => expect([heard(), answered()]).toEqual([['Привет'], ['Привет']]), LIMIT);
    if (place !== 'there') await loseSessions(papa.jid);
    if (place !== 'here') await other.client.loseSessions(mama.jid);

    let wasLocked = false;
    const stop = useSession.subscribe(() => {
      wasLocked ||= messagesWith(papa).some(({ omemoError }) => omemoError);
    });
    const texts = ['Привет', 'Купи хлеба', 'И молока'];
    await exchange(texts.slice(1));
    await vi.waitFor(() => expect([heard(), answered()]).toEqual([texts, texts]), LIMIT);
    // Whoever begins a new session opens at once, and needs no repair.
    expect(wasLocked).toBe(place === 'here');
    stop();
    // Without a host the archive has to bring everything again, the answers too.
    await leave();
    await logIn(mama);
    await vi.waitFor(() => expect(heard()).toEqual(texts), LIMIT);
    other.remove();
  },
);

it('brings back an edit and a deletion that did not open', async () => {
  const { mama, papa } = await householdAccounts();
  const other = await openClientFrame();
  const { client } = other;
  await client.logIn(papa);
  await logIn(mama);
  const heard = () => messagesWith(papa).map(({ body }) => body);
  for (const text of ['Ужин в шесть', 'Не то']) await client.sendChatMessage(mama.jid, text);
  await vi.waitFor(() => expect(heard()).toEqual(['Ужин в шесть', 'Не то']), LIMIT);

  const [dinner = '', slip = ''] = messagesWith(papa).map(({ id }) => id);
  await loseSessions(papa.jid);
  await client.correctMessage(mama.jid, dinner, 'Ужин в семь');
  await client.correctMessage(mama.jid, dinner, 'Ужин в восемь');
  await client.retractMessage(mama.jid, slip);
  await vi.waitFor(() => expect(heard()).toEqual(['Ужин в восемь', 'Сообщение удалено']), LIMIT);
  other.remove();
});

it('sends a message again to nobody whom the user has not approved', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(papa, 'phone');
  await logIn(mama);
  await sendChatMessage(papa.jid, 'Ключ под ковриком');
  expect(await phone.read()).toBe('Ключ под ковриком');
  const messageId = messagesWith(papa).at(-1)?.id ?? '';
  const request = encodeRecoveryContent({ type: 'request', messageId });
  const tablet = await start(papa, 'tablet');
  await approve(phone, tablet);

  await tablet.write(mama.jid, request);
  await phone.write(mama.jid, request);
  const readAnswer = async (device: TestDevice): Promise<string | null> => {
    const message = await device.receive();
    const isAnswer = message.attrs.id?.startsWith('omrep-');
    return isAnswer ? device.manager.decryptMessage(message) : readAnswer(device);
  };
  expect(await readAnswer(phone)).toContain('Ключ под ковриком');
  expect(await readAnswer(tablet)).toBeNull();
});

it('sends nobody a text that only the server has put into their chat', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const phone = await start(papa, 'phone');
  const keys = await start(stranger, 'keys');
  await logIn(mama);
  await sendChatMessage(papa.jid, 'Ключ под ковриком');
  await sendChatMessage(stranger.jid, 'Кто это?');
  let sealed = await phone.receive();
  while (sealed.attrs.id !== messagesWith(papa).at(-1)?.id) sealed = await phone.receive();
  const moved = xml('message', { ...sealed.attrs, to: stranger.jid }, sealed.children);
  const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, moved);
  const copy = xml('sent', { xmlns: NS.CARBONS }, forwarded);
  const addresses = { from: mama.jid, to: getLocalJid() };
  await (await sharedServer()).deliver(String(xml('message', addresses, copy)));
  const written = () => messagesWith(stranger).map(({ body }) => body);
  await vi.waitFor(() => expect(written()).toContain('Ключ под ковриком'), LIMIT);

  expect(await keys.read()).toBe('Кто это?');
  for (const text of ['Ключ под ковриком', 'Кто это?']) {
    const messageId = messagesWith(stranger).find(({ body }) => body === text)?.id ?? '';
    await keys.write(mama.jid, encodeRecoveryContent({ type: 'request', messageId }));
  }
  expect(await keys.read()).toContain('Кто это?');
});

it('answers everybody while somebody asks for hundreds of messages', async () => {
  const { mama, papa, stranger: grandma } = await householdAccounts();
  const phone = await start(papa, 'phone');
  const tablet = await start(grandma, 'tablet');
  await logIn(mama);
  await sendChatMessage(papa.jid, 'Купи хлеба');
  expect(await phone.read()).toBe('Купи хлеба');
  const messageId = messagesWith(papa).at(-1)?.id ?? '';
  const ask = (device: TestDevice, id: string) =>
    device.write(mama.jid, encodeRecoveryContent({ type: 'request', messageId: id }));

  const written = { from: mama.jid, to: grandma.jid, body: 'Привет', mine: true, encrypted: true };
  for (let ts = 1; ts <= 270; ts++) {
    useSession.getState().addMessage({ ...written, id: `m-${ts}`, ts });
    await ask(tablet, `m-${ts}`);
  }
  await ask(phone, messageId);
  await readUntil(phone, 'Купи хлеба');
});

it('asks the family for lost messages while a stranger sends what nobody can open', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const phone = await start(papa, 'phone');
  const foreign = await start(stranger, 'foreign');
  await logIn(mama);
  await phone.write(mama.jid, 'Привет');
  await vi.waitFor(() => expect(messagesWith(papa)).toHaveLength(1), LIMIT);

  const noise = btoa('x'.repeat(64));
  const key = { deviceId: omemoManager.getDeviceId() ?? 0, isPreKey: false, body: noise };
  const sealed = { senderDevice: foreign.deviceId, keys: [key], ivB64: noise, payloadB64: noise };
  for (let count = 1; count <= 270; count++) {
    const message = { type: 'chat', to: mama.jid, id: `m-${count}` };
    await foreign.client.send(xml('message', message, writeEnvelope(sealed)));
  }
  await vi.waitFor(() => expect(messagesWith(stranger)).toHaveLength(270), LIMIT);
  await loseSessions(papa.jid);
  await phone.write(mama.jid, 'Купи хлеба');
  // The new session comes first, without a text.
  await readUntil(phone, '"type":"request"');
});

it('fills an open chat once the others have approved this device', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  const other = await openClientFrame();
  await other.client.logIn(papa);
  await other.client.sendChatMessage(mama.jid, 'Привет');
  expect(await phone.read()).toBe('Привет');
  await logIn(mama);
  const texts = ['Купи хлеба', 'И молока'];
  for (const text of texts) await other.client.sendChatMessage(mama.jid, text);
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toHaveLength(3), LIMIT);
  expect(bodies().at(-1)).toContain('Попросите собеседника сверить');

  await other.client.approveDevices(mama.jid);
  await other.client.sendChatMessage(mama.jid, 'Ты где?');
  await vi.waitFor(() => expect(bodies().at(-1)).toBe('Ты где?'), LIMIT);
  const stop = recoverWhileOpen(papa.jid);
  await vi.waitFor(() => expect(bodies().slice(1)).toEqual([...texts, 'Ты где?']), LIMIT);
  stop();
  other.remove();
});

it('asks again when the computer died before the request was out', async () => {
  const host = installHistoryHost();
  const { mama, papa } = await householdAccounts();
  const line = await (await sharedServer()).openLink();
  const other = await openClientFrame();
  await other.client.logIn(papa);
  await logIn({ ...mama, wsUrl: line.wsUrl });
  const heard = () => messagesWith(papa).map(({ body }) => body);
  await other.client.sendChatMessage(mama.jid, 'Привет');
  await vi.waitFor(() => expect(heard()).toEqual(['Привет']), LIMIT);

  await loseSessions(papa.jid);
  const { historyPut } = getBridge();
  const death = new Promise<[string, string][]>((resolve) => {
    installSubstitutes({
      ...getBridge(),
      async historyPut(account, chatKey, messages) {
        const outcome = await historyPut?.(account, chatKey, messages);
        if (JSON.stringify(messages).includes('recoveryRequest')) {
          line.cut();
          resolve([...host.files]);
        }
        return outcome ?? { ok: true };
      },
    });
  });
  await other.client.sendChatMessage(mama.jid, 'Купи хлеба');
  const disk = await death;
  installSubstitutes({ ...getBridge(), historyPut });
  await leave();
  host.files = new Map(disk);

  const stop = recoverWhileOpen(papa.jid);
  await logIn(mama);
  await vi.waitFor(() => expect(heard()).toEqual(['Привет', 'Купи хлеба']), LIMIT);
  stop();
  other.remove();
});

it('finds the way among two devices of each person', async () => {
  installHistoryHost();
  const { mama, papa } = await householdAccounts();
  const other = await openClientFrame();
  await other.client.logIn(papa);
  await logIn(mama);
  const [phone, tablet] = [await start(papa, 'phone'), await start(mama, 'tablet')];
  const here = { trust: deviceTrust };
  await approve(phone, tablet, here);
  await approve(tablet, phone, here);
  for (const { jid } of [mama, papa]) await other.client.approveDevices(jid);
  const heard = () => messagesWith(papa).map(({ body }) => body);
  const hears = (...texts: unknown[]) => vi.waitFor(() => expect(heard()).toEqual(texts), LIMIT);
  await phone.write(mama.jid, 'Привет');
  await hears('Привет');
  await tablet.write(papa.jid, 'Я тут');
  await hears('Привет', 'Я тут');

  for (const { jid } of [mama, papa]) await loseSessions(jid);
  await phone.write(mama.jid, 'Купи хлеба');
  // Another device has seen what the phone wrote, but only the phone knows for whom.
  const request = await readUntil(phone, '"type":"request"');
  const answer = '"type":"replacement","body":"Купи хлеба"';
  await phone.write(mama.jid, request.replace('"type":"request"', answer));
  await hears('Привет', 'Я тут', 'Купи хлеба');
  await tablet.write(papa.jid, 'Уже');
  const lost = expect.stringContaining('здесь не открылось');
  await hears('Привет', 'Я тут', 'Купи хлеба', lost);
  while ((await tablet.read()) !== '');
  await tablet.write(papa.jid, 'Купила');
  await hears('Привет', 'Я тут', 'Купи хлеба', lost, 'Купила');
  other.remove();
});
