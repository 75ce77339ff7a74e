import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useChatPrefs } from '../chats/chat-prefs';
import { conversationKey } from '../chats/conversation';
import { noteServerTime, serverNow } from '../chats/server-clock';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { BareJid } from '../common/jid';
import { withoutFutureTimes } from '../messaging/archive/future-times';
import { flushLocalHistoryNow } from '../messaging/archive/history';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { toggleReaction } from '../messaging/sending/reactions';
import { startDevice } from '../omemo/testing/devices';
import { connectPeer, householdAccounts, sharedServer } from '../session/testing';
import { sealedControls } from '../signals/sealing';
import {
  contactOf,
  createMucRoom,
  inviteToRoom,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  startClient,
  unreadOf,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };
const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

let host: ReturnType<typeof installHistoryHost>;

beforeEach(() => {
  host = installHistoryHost();
  startClient();
});
afterEach(async () => {
  await leave();
  vi.restoreAllMocks();
});

function setClock(aheadMs: number): void {
  vi.restoreAllMocks();
  const now = Date.now;
  vi.spyOn(Date, 'now').mockImplementation(() => now() + aheadMs);
}

const bodies = (chat: { jid: BareJid }) => messagesWith(chat).map(({ body }) => body);

it.each([
  ['two minutes fast', 2 * MINUTE_MS],
  ['three days fast', 3 * DAY_MS],
  ['an hour slow', -60 * MINUTE_MS],
])('keeps the order and counts what was missed when the clock is %s', async (_, aheadMs) => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  // It gets what comes for her, so the server keeps nothing for this device.
  const tablet = await connectPeer(mama, 'tablet');
  setClock(aheadMs);
  await logIn(mama);
  const room = { jid: await createMucRoom(`Семья ${mama.user}`) };
  await inviteToRoom(room.jid, papa.jid);
  await phone.client.send(xml('presence', { to: `${room.jid}/papa` }, xml('x', { xmlns: NS.MUC })));
  const write = async (text: string) => {
    await phone.write(mama.jid, text);
    const message = { to: room.jid, type: 'groupchat', id: text };
    await phone.client.send(xml('message', message, xml('body', null, text)));
  };
  const expectBoth = (...texts: string[]) =>
    vi.waitFor(() => {
      expect(bodies(papa)).toEqual(texts);
      expect(bodies(room).filter((text) => text !== 'own')).toEqual(
        texts.filter((text) => text !== 'own'),
      );
    }, LIMIT);

  await write('1');
  await expectBoth('1');
  await sendChatMessage(papa.jid, 'own');
  await write('2');
  await expectBoth('1', 'own', '2');
  for (const { jid } of [papa, room]) useSession.getState().markRead(jid);
  await flushLocalHistoryNow();
  await leave();
  await write('3');
  await write('4');
  await logIn(mama);
  await expectBoth('1', 'own', '2', '3', '4');
  expect([unreadOf(papa), unreadOf(room)]).toEqual([2, 2]);

  // Somebody sets the clock right.
  setClock(0);
  await write('5');
  await expectBoth('1', 'own', '2', '3', '4', '5');
  await Promise.all([phone.stop(), tablet.stop()]);
});

it('exchanges reactions with a device whose clock is right, and says which words each was given to', async () => {
  const { mama, papa } = await householdAccounts();
  const frame = await openClientFrame();
  setClock(10 * MINUTE_MS);
  await Promise.all([logIn(mama), frame.client.logIn(papa)]);
  await frame.client.sendChatMessage(mama.jid, 'Ужин готов');
  await vi.waitFor(() => expect(bodies(papa)).toEqual(['Ужин готов']), LIMIT);
  const id = messagesWith(papa)[0]?.id ?? '';
  const shown = () => frame.client.messagesWith(mama)[0];
  toggleReaction(papa.jid, id, '👍');
  await vi.waitFor(() => expect(shown()?.reactions).toEqual({ '👍': [mama.jid] }), LIMIT);
  expect(shown()?.reactedTo).toEqual({ [mama.jid]: '' });
  frame.client.correctMessage(mama.jid, id, 'Обед готов');
  await vi.waitFor(() => expect(bodies(papa)).toEqual(['Обед готов']), LIMIT);
  const sealing = vi.spyOn(sealedControls, 'sealControl');
  toggleReaction(papa.jid, id, '👍');
  await vi.waitFor(
    () => expect(shown()?.reactedTo).toEqual({ [mama.jid]: shown()?.editId }),
    LIMIT,
  );
  // Older versions know the edit by its id alone.
  expect(sealing.mock.lastCall?.[3].attrs.edit).toMatch(/^ed\w+$/);
  frame.remove();
});

it('recovers from dates that are still to come', async () => {
  const server = await sharedServer();
  const { mama, papa } = await householdAccounts();
  const tablet = await connectPeer(mama, 'tablet');
  const say = (text: string) =>
    server.deliver(
      `<message type="chat" from="${papa.jid}/phone" to="${mama.jid}" id="${text}"><body>${text}</body></message>`,
    );
  await logIn(mama);
  await say('1');
  await say('2');
  await vi.waitFor(() => expect(bodies(papa)).toEqual(['1', '2']), LIMIT);
  useSession.getState().markRead(papa.jid);
  await flushLocalHistoryNow();
  const [before] = messagesWith(papa);
  await leave();

  const future = Date.UTC(2099, 0);
  const chat = conversationKey(mama.jid, papa.jid);
  const stored = host
    .chat(mama.jid, chat)
    .map((message, at) => ({ ...message, ts: at === 1 ? future : message.ts + DAY_MS }));
  host.files.set(`${mama.jid} ${chat}`, JSON.stringify(stored));
  useChatPrefs.getState().patch(papa.jid, { readUpToTs: future, lastTs: future });
  const pointKey = `ruredazidar-mam-sync:${mama.jid}`;
  const point = JSON.parse(localStorage.getItem(pointKey) ?? '{}');
  localStorage.setItem(pointKey, JSON.stringify({ ...point, lastTs: future }));

  // The archive knows whole seconds only.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  await say('3');
  // As after a version that went by the clock of this device.
  localStorage.removeItem('orvanta.clockAhead.v1');
  setClock(DAY_MS);
  await logIn(mama);
  await vi.waitFor(() => expect(bodies(papa)).toEqual(['1', '2', '3']), LIMIT);
  expect(unreadOf(papa)).toBe(1);
  expect(messagesWith(papa)[0]?.ts).toBeCloseTo(before?.ts ?? 0, -4);
  expect(contactOf(papa.jid)?.lastPreview).toBe('3');
  expect(useChatPrefs.getState().get(papa.jid).lastTs).toBe(messagesWith(papa).at(-1)?.ts);
  await tablet.stop();
});

it('leaves all dates as they are when the server has lost its time', () => {
  noteServerTime(new Date().toISOString());
  const message = { id: '1', from: 'papa@household.test', to: 'mama@household.test', body: '1' };
  const list = [{ ...message, mine: false, ts: serverNow() }];
  noteServerTime(new Date(Date.now() - 5 * DAY_MS).toISOString());
  expect(withoutFutureTimes(list)).toBe(list);
});
