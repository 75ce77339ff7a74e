import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { xml } from '../chats/stanza';
import { startDevice } from '../omemo/testing/devices';
import { requireXmpp } from '../session/runtime';
import { householdAccounts, startServer } from '../session/testing';
import {
  approveDevices,
  correctMessage,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  startClient,
  unreadOf,
} from './testing/client';
import { openClientFrame, openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(startClient);
afterEach(leave);

it('delivers each text once and in order, whatever happens to line and program', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink({ latencyMs: 10 });
  const sender = await openClientFrame();
  await sender.client.logIn({ ...papa, wsUrl: link.wsUrl });
  await logIn(mama);

  const texts = Array.from({ length: 20 }, (_, index) => `Текст ${index}`);
  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
  for (const [index, text] of texts.entries()) {
    void sender.client.sendChatMessage(mama.jid, text).catch(() => {});
    await pause(Math.random() * 80);
    if (index % 6 === 4) {
      await link.cut();
      await link.restore();
    }
    if (index === 11) {
      await sender.restart();
      await sender.client.logIn({ ...papa, wsUrl: link.wsUrl });
    }
  }
  const bodies = () => messagesWith(papa).map(({ body }) => body);
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  const sent = () => sender.client.messagesWith(mama).map(({ receipt }) => receipt);
  await vi.waitFor(() => expect(sent()).toEqual(texts.map(() => 'delivered')), LIMIT);
  expect(unreadOf(papa)).toBe(20);
  sender.remove();
});

it('shows the later of two edits that an account’s devices make within a moment', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink();
  const { client: laptop, remove } = await openDeviceFrame();
  const papas = await startDevice(papa, 'phone');
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), laptop.logIn(mama)]);
  await Promise.all([approveDevices(mama.jid), laptop.approveDevices(mama.jid)]);
  await sendChatMessage(papa.jid, 'Ужин в шесть');
  const shown = () => [messagesWith(papa), laptop.messagesWith(papa)].map(([one]) => one?.body);
  await vi.waitFor(() => expect(shown()).toEqual(['Ужин в шесть', 'Ужин в шесть']), LIMIT);
  const { id = '' } = messagesWith(papa)[0] ?? {};

  await link.setLatency(1000);
  // While more leaves, the server is asked later how far it is.
  const more = setInterval(() => void requireXmpp().send(xml('presence')), 100);
  void correctMessage(papa.jid, id, 'Ужин в семь');
  await vi.waitFor(() => expect(shown()[1]).toBe('Ужин в семь'), LIMIT);
  void laptop.correctMessage(papa.jid, id, 'Ужин в восемь');
  await new Promise((resolve) => setTimeout(resolve, 1500));
  clearInterval(more);
  await vi.waitFor(() => expect(shown()).toEqual(['Ужин в восемь', 'Ужин в восемь']), LIMIT);
  remove();
  await papas.stop();
});
