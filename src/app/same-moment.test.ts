import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { flushLocalHistoryNow } from '../messaging/archive/history';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { householdAccounts, startServer } from '../session/testing';
import {
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  startClient,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(() => {
  installHistoryHost();
  startClient();
});
afterEach(leave);

it('shows after the next start what two people have written in the same moment as the server got it', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink();
  const frame = await openClientFrame();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), frame.client.logIn(papa)]);
  useSession.getState().setActive(papa.jid);
  const shown = () => messagesWith(papa).map(({ body }) => body);
  const shownToPapa = () => frame.client.messagesWith(mama).map(({ body }) => body);
  const sayAsPapa = (text: string) => frame.client.sendChatMessage(mama.jid, text);
  await sayAsPapa('Привет');
  await vi.waitFor(() => expect(shown()).toEqual(['Привет']), LIMIT);

  // What waits for the line keeps its own time.
  await link.cut();
  void sendChatMessage(papa.jid, 'Мы в лифте');
  await pause(1100);
  await sayAsPapa('Где вы?');
  await link.restore();
  const greeting = ['Привет', 'Мы в лифте', 'Где вы?'];
  await vi.waitFor(() => expect(shownToPapa()).toHaveLength(3), LIMIT);
  await vi.waitFor(() => expect(shown()).toEqual(greeting), LIMIT);

  await link.setLatency(2000);
  await Promise.all([sendChatMessage(papa.jid, 'Идём'), sayAsPapa('Идёте?')]);
  await vi.waitFor(() => expect(shownToPapa().slice(3)).toEqual(['Идёте?', 'Идём']), LIMIT);
  await vi.waitFor(() => expect(shown()).toEqual([...greeting, 'Идём', 'Идёте?']), LIMIT);
  await link.setLatency(0);
  await sayAsPapa('Жду');
  await vi.waitFor(() => expect(shown()).toHaveLength(6), LIMIT);
  await flushLocalHistoryNow();
  await leave();
  await logIn(mama);
  const order = [...greeting, 'Идёте?', 'Идём', 'Жду'];
  await vi.waitFor(() => expect(shown()).toEqual(order), LIMIT);
  frame.remove();
});

it('shows the last edit also when a slow line has brought the one before, and a text, late', async () => {
  const server = await startServer();
  const { mama, papa } = await householdAccounts(server);
  const link = await server.openLink();
  const { client: papas, remove } = await openClientFrame();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), papas.logIn(papa)]);
  const room = await createMucRoom('Ужин');
  await inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(papas.contactOf(room)).toBeDefined(), LIMIT);
  const expectBoth = (...texts: string[]) =>
    vi.waitFor(() => {
      for (const chat of [papa, { jid: room }]) {
        expect(messagesWith(chat).map(({ body }) => body)).toEqual(texts);
      }
    }, LIMIT);
  const say = (text: string) =>
    Promise.all([mama.jid, room].map((to) => papas.sendChatMessage(to, text)));
  const edit = (text: string) => {
    for (const jid of [mama.jid, room]) {
      const [{ id = '' } = {}] = papas.messagesWith({ jid });
      papas.correctMessage(jid, id, text);
    }
  };
  await say('Ужин в шесть');
  await expectBoth('Ужин в шесть');

  await link.setLatency(9000);
  edit('Ужин в семь');
  await pause(500);
  await say('Купи хлеб');
  await pause(1500);
  edit('Ужин в восемь');
  await expectBoth('Ужин в семь', 'Купи хлеб');
  await link.cut();
  await link.setLatency(0);
  await link.restore();
  await expectBoth('Ужин в восемь', 'Купи хлеб');
  remove();
});
