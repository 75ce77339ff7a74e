import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { conversationKey } from '../chats/conversation';
import { useReadingPlace } from '../chats/reading-place';
import { NS, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { ChatMessage } from '../chats/types';
import { bareJid } from '../common/jid';
import { queryArchive } from '../messaging/archive/archive-query';
import { ensureMamForChat, loadOlderMam } from '../messaging/archive/chat-pages';
import { flushLocalHistoryNow } from '../messaging/archive/history';
import { readMamSyncPoint } from '../messaging/archive/sync-point';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { deleteMessageForMe } from '../messaging/sending/message-actions';
import { encodeMessageAction } from '../messaging/sending/payloads';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { startDevice } from '../omemo/testing/devices';
import { deviceTrust } from '../omemo/trust';
import { connectXmpp } from '../session/connection';
import { capsElement } from '../session/disco';
import { sessionGuard } from '../session/guard';
import { getXmpp, type XmppClient } from '../session/runtime';
import { connectPeer, householdAccounts, sharedServer, type TestAccount } from '../session/testing';
import {
  approveMembers,
  createMucRoom,
  inviteToRoom,
  isMucSendReady,
  leave,
  logIn,
  messagesWith,
  roomCallManager,
  sendChatMessage,
  startClient,
  toasts,
  unreadOf,
} from './testing/client';

const LIMIT = { timeout: 40_000 };

let host: ReturnType<typeof installHistoryHost>;
let mama: TestAccount;
let papa: TestAccount;

beforeEach(async () => {
  host = installHistoryHost();
  startClient();
  ({ mama, papa } = await householdAccounts());
});
afterEach(leave);

const bodies = () => messagesWith(papa).map(({ body }) => body);

async function say(...texts: string[]): Promise<void> {
  for (const text of texts) await sayAs(text, text);
}

async function sayAs(id: string, text: string): Promise<void> {
  const server = await sharedServer();
  const message = `<message type="chat" from="${papa.jid}/phone" to="${mama.jid}" id="${id}">`;
  await server.deliver(`${message}<body>${text}</body></message>`);
}

async function restart(): Promise<void> {
  await leave();
  await logIn(mama);
  await ensureMamForChat(papa.jid);
}

it('does not bring back what the user has deleted here', async () => {
  await logIn(mama);
  await say('1', '2', '3');
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2', '3']), LIMIT);
  deleteMessageForMe(papa.jid, '2');
  await restart();
  expect(bodies()).toEqual(['1', '3']);
  useSession.getState().clearChat(papa.jid);
  await restart();
  expect(bodies()).toEqual([]);
  await say('4');
  await vi.waitFor(() => expect(bodies()).toEqual(['4']), LIMIT);
  useSession.getState().removeChatLocal(papa.jid);
  await say('5');
  await vi.waitFor(() => expect(bodies()).toEqual(['5']), LIMIT);
  await ensureMamForChat(papa.jid);
  expect(bodies()).toEqual(['5']);
});

it('leaves a chat deleted also when the clock of this device is slow', async () => {
  await logIn(mama);
  const now = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() - 60_000);
  await say('1', '2');
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  clock.mockRestore();
  useSession.getState().removeChatLocal(papa.jid);
  useSession.getState().setActive(papa.jid);
  await ensureMamForChat(papa.jid);
  expect(bodies()).toEqual([]);
});

it('keeps what comes after a chat was cleared also when the clock of this device is fast', async () => {
  const now = Date.now;
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 300_000);
  await logIn(mama);
  await say('1', '2');
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  useSession.getState().clearChat(papa.jid);
  await leave();
  // It gets the message, so none is kept for this device.
  const tablet = await connectPeer(mama, 'tablet');
  await say('3');
  await logIn(mama);
  await ensureMamForChat(papa.jid);
  await tablet.stop();
  clock.mockRestore();
  expect(bodies()).toEqual(['3']);
});

it('shows what was missed right after the chat was deleted', async () => {
  // It gets the message, so none is kept for this device.
  const tablet = await connectPeer(mama, 'tablet');
  await logIn(mama);
  await say('1', '2');
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  useSession.getState().removeChatLocal(papa.jid);
  await leave();
  await say('3');
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['3']), LIMIT);
  expect(unreadOf(papa)).toBe(1);
  await tablet.stop();
});

it('keeps all texts of a program that numbers them from 1 whenever it starts', async () => {
  const tablet = await connectPeer(mama, 'tablet');
  await logIn(mama);
  await sayAs('1', 'Дверь открыта');
  await sayAs('1', 'Дверь закрыта');
  const texts = ['Дверь открыта', 'Дверь закрыта'];
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  await leave();
  await sayAs('1', 'Протечка');
  await restart();
  expect(bodies()).toEqual([...texts, 'Протечка']);
  // From the archive alone, without what was stored here.
  await leave();
  host.files.clear();
  await restart();
  expect(bodies()).toEqual([...texts, 'Протечка']);
  await tablet.stop();
});

it('counts the first messages that an account has ever missed', async () => {
  // It gets the messages, so none is kept for this device.
  const tablet = await connectPeer(mama, 'tablet');
  await logIn(mama);
  await leave();
  await say('1', '2');
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  expect(unreadOf(papa)).toBe(2);
  await tablet.stop();
});

it('goes on behind a message that never opens', async () => {
  const server = await sharedServer();
  const tablet = await connectPeer(mama, 'tablet');
  await logIn(mama);
  await leave();
  const id = `omrec-${crypto.randomUUID()}`;
  const header = '<header sid="1"><iv>AAAA</iv></header>';
  const sealed = `<encrypted xmlns="${NS.OMEMO}">${header}<payload>AAAA</payload></encrypted>`;
  const attributes = `type="chat" from="${papa.jid}/phone" to="${mama.jid}"`;
  await server.deliver(`<message ${attributes} id="${id}"><body>.</body>${sealed}</message>`);
  await say('1');
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['1']), LIMIT);
  const archiveId = messagesWith(papa)[0]?.stanzaIds?.[0]?.id;
  await vi.waitFor(() => expect(readMamSyncPoint().lastId).toBe(archiveId), LIMIT);
  await tablet.stop();
});

/** Hears so many texts, and starts again with what `keep` makes of the stored ones. */
async function restartWith(
  count: number,
  keep: (stored: ChatMessage[]) => ChatMessage[],
): Promise<string[]> {
  const texts = Array.from({ length: count }, (_, index) => `${index}`);
  await say(...texts);
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(texts), LIMIT);
  await flushLocalHistoryNow();
  await leave();
  const chat = conversationKey(mama.jid, papa.jid);
  host.files.set(`${mama.jid} ${chat}`, JSON.stringify(keep(host.chat(mama.jid, chat))));
  await restart();
  return texts;
}

it('leaves no hole between what was stored and what is new', async () => {
  const texts = await restartWith(130, (stored) => stored.slice(0, 5));
  expect(bodies()).toEqual(texts);
});

it('goes on before the oldest message that was stored, after a restart too', async () => {
  const texts = await restartWith(130, (stored) => stored.slice(30));
  expect(bodies()).toEqual(texts.slice(30));
  await loadOlderMam(papa.jid);
  expect(bodies()).toEqual(texts);
});

it('comes to the beginning of a chat whose oldest text has reached the archive late', async () => {
  await restartWith(60, (stored) => {
    const first = (stored[0]?.ts ?? 0) - 1;
    return stored.map((message, at) => (at === 50 ? { ...message, ts: first } : message));
  });
  let pages = 1;
  while ((await loadOlderMam(papa.jid)) && pages < 5) pages++;
  expect([bodies().length, pages]).toEqual([60, 2]);
});

it.each([
  ['', false],
  [' in a call', true],
])(
  'has all that a room has said while the line was broken%s, and nothing that was deleted',
  async (_, isInCall) => {
    const link = await (await sharedServer()).openLink();
    await logIn({ ...mama, wsUrl: link.wsUrl });
    const room = await createMucRoom(`Семья ${mama.user}`);
    await inviteToRoom(room, papa.jid);
    const phone = await connectPeer(papa);
    await phone.send(xml('presence', { to: `${room}/papa` }, xml('x', { xmlns: NS.MUC })));
    const write = (body: string) =>
      phone.send(
        xml('message', { to: room, type: 'groupchat', id: body }, xml('body', null, body)),
      );
    const said = () => messagesWith({ jid: room }).map(({ body }) => body);
    const texts = Array.from({ length: 80 }, (_, index) => `${index}`);
    await write('0');
    await vi.waitFor(() => expect(said()).toEqual(['0']), LIMIT);
    await ensureMamForChat(room);
    if (isInCall) await roomCallManager.join(room, { silent: true, listenOnly: true });
    await link.cut();
    // The room repeats only twenty of them.
    for (const text of texts.slice(1)) await write(text);
    await link.restore();
    await vi.waitFor(() => expect(said()).toEqual(texts), LIMIT);
    expect(unreadOf({ jid: room })).toBe(80);

    // Nor does it bring back what was deleted here.
    deleteMessageForMe(room, '79');
    await connectXmpp(mama);
    await write('80');
    await vi.waitFor(() => expect(said()).toEqual([...texts.slice(0, -1), '80']), LIMIT);
    useSession.getState().clearChat(room);
    await connectXmpp(mama);
    await write('81');
    await vi.waitFor(() => expect(said()).toEqual(['81']), LIMIT);
    await roomCallManager.leave();
    await phone.stop();
  },
);

it('can load more of the past after the line broke on the way', async () => {
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await link.freeze();
  const loading = loadOlderMam(papa.jid);
  await link.cut();
  await loading;
  expect(useSession.getState().mamLoading[papa.jid]).toBe(false);
});

it('finds what was missed when the archive has dropped the last known message', async () => {
  // It gets the messages, so none is kept for this device.
  const tablet = await connectPeer(mama, 'tablet');
  await logIn(mama);
  await say('1');
  const isNoted = () => readMamSyncPoint().lastId !== undefined;
  await vi.waitFor(() => expect(isNoted()).toBe(true), LIMIT);
  const { lastTs = 0 } = readMamSyncPoint();
  const beAwaySince = async (time: number) => {
    await leave();
    const point = { lastId: 'dropped', lastTs: time };
    localStorage.setItem(`ruredazidar-mam-sync:${mama.jid}`, JSON.stringify(point));
  };
  await beAwaySince(lastTs);
  await say('2');
  await logIn(mama);
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  const isTold = () => toasts().some(({ textContent }) => textContent?.includes('часть из них'));
  expect(isTold()).toBe(false);

  // After so long other messages may have been dropped as well.
  await vi.waitFor(() => expect(readMamSyncPoint().lastId).not.toBe('dropped'), LIMIT);
  await beAwaySince(lastTs - 7 * 24 * 3_600_000);
  await logIn(mama);
  await vi.waitFor(() => expect(isTold()).toBe(true), LIMIT);
  await tablet.stop();
});

it('ends the past where the archive has dropped what came before', async () => {
  await logIn(mama);
  await say('1');
  await ensureMamForChat(papa.jid);
  const meta = () => useSession.getState().contacts.find(({ jid }) => jid === papa.jid);
  useSession.getState().setMamMeta(papa.jid, { mamFirstId: 'dropped', mamComplete: false });
  expect(await loadOlderMam(papa.jid)).toBe(false);
  expect(meta()?.mamComplete).toBe(true);
});

it('believes nobody but the archive about the past', async () => {
  const server = await sharedServer();
  await logIn(mama);
  await say('1');
  await vi.waitFor(() => expect(bodies()).toEqual(['1']), LIMIT);
  const { iqCaller } = getXmpp() as XmppClient;
  const request = iqCaller.request.bind(iqCaller);
  const asking = vi.spyOn(iqCaller, 'request').mockImplementation(async (iq, ...limit) => {
    const queryid = iq.getChild('query', NS.MAM)?.attrs.queryid;
    const attributes = { type: 'chat', from: `${papa.jid}/phone`, to: mama.jid, id: '2' };
    const invented = xml('message', attributes, xml('body', null, '2'));
    const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, invented);
    const result = xml('result', { xmlns: NS.MAM, queryid, id: '2' }, forwarded);
    const to = useSession.getState().jid;
    if (queryid) await server.deliver(String(xml('message', { from: papa.jid, to }, result)));
    return request(iq, ...limit);
  });
  await ensureMamForChat(papa.jid);
  expect(asking).toHaveBeenCalled();
  expect(bodies()).toEqual(['1']);
});

it('takes nothing from the archive of a room but what was said there', async () => {
  const server = await sharedServer();
  await logIn(mama);
  const room = bareJid('dacha@rooms.far.test');
  const to = useSession.getState().jid;
  const { iqCaller } = getXmpp() as XmppClient;
  vi.spyOn(iqCaller, 'request').mockImplementation(async (iq) => {
    const queryid = iq.getChild('query', NS.MAM)?.attrs.queryid;
    const said = [
      { type: 'groupchat', from: `${room}/vasya` },
      { type: 'groupchat', from: `${papa.jid}/vasya` },
      { type: 'chat', from: papa.jid },
    ];
    for (const [id, attributes] of said.entries()) {
      const message = xml('message', attributes, xml('body', null, 'Займи 5000'));
      const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, message);
      const result = xml('result', { xmlns: NS.MAM, queryid, id }, forwarded);
      const heard = new Promise((resolve) => getXmpp()?.on('stanza', resolve));
      await server.deliver(String(xml('message', { from: room, to }, result)));
      await heard;
    }
    return xml('iq', null, xml('fin', { xmlns: NS.MAM }));
  });
  const { items } = await queryArchive({ room, max: 3 }, sessionGuard());
  expect(items.map(({ message }) => message.attrs.from)).toEqual([`${room}/vasya`]);
});

it('gets along with an archive that repeats itself and dates messages ahead', async () => {
  const server = await sharedServer();
  await logIn(mama);
  const { iqCaller } = getXmpp() as XmppClient;
  const to = useSession.getState().jid;
  let asked = 0;
  vi.spyOn(iqCaller, 'request').mockImplementation(async (iq) => {
    const queryid = iq.getChild('query', NS.MAM)?.attrs.queryid;
    const delay = xml('delay', { xmlns: NS.DELAY, stamp: '2099-01-01T00:00:00Z' });
    const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, delay, xml('message'));
    const result = xml('result', { xmlns: NS.MAM, queryid, id: '1' }, forwarded);
    const heard = new Promise((resolve) => getXmpp()?.on('stanza', resolve));
    await server.deliver(String(xml('message', { from: mama.jid, to }, result)));
    await heard;
    asked += 1;
    const set = xml('set', { xmlns: NS.RSM }, xml('last', null, `${asked % 3}`));
    return xml('iq', null, xml('fin', { xmlns: NS.MAM }, set));
  });
  const walk = { max: 1, visited: new Set<string>() };
  let page = await queryArchive(walk, sessionGuard());
  while (!page.isComplete) page = await queryArchive({ ...walk, after: page.last }, sessionGuard());
  expect(asked).toBe(4);
  expect(page.items).toHaveLength(1);
  expect(page.items[0]?.ts).toBeLessThan(Date.now() + 60_000);
});

it('tells the other devices what was read here', async () => {
  const tablet = await connectPeer(mama, 'tablet');
  const heard: string[] = [];
  tablet.on('stanza', (stanza) => heard.push(String(stanza)));
  await tablet.send(xml('presence', null, await capsElement()));
  await logIn(mama);
  await say('1');
  await vi.waitFor(() => expect(unreadOf(papa)).toBe(1), LIMIT);
  window.focus();
  useSession.getState().setActive(papa.jid);
  // What its list would say.
  useReadingPlace.setState({ seesNewest: true });
  await say('2');
  await vi.waitFor(() => expect(bodies()).toEqual(['1', '2']), LIMIT);
  const archiveId = messagesWith(papa)[1]?.stanzaIds?.[0]?.id ?? 'none';
  const isTold = () =>
    heard.some((text) => text.includes(NS.MDS_DISPLAYED) && text.includes(archiveId));
  await vi.waitFor(() => expect(isTold()).toBe(true), LIMIT);
  expect(unreadOf(papa)).toBe(0);
  await tablet.stop();
});

it('shows no locks for the changes that a room repeats while their author is away', async () => {
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  const room = await createMucRoom(`Ужин ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  approveMembers(room);
  const members = [mama.jid, papa.jid];
  saveRoomRecipients(papa.jid, room, members);
  const papas = `${room}/papa`;
  await phone.client.send(xml('presence', { to: papas }, xml('x', { xmlns: NS.MUC })));
  async function write(id: string, text: string): Promise<void> {
    const sealed = await phone.manager.encryptMessage(room, text, { members, messageId: id });
    await phone.client.send(xml('message', { type: 'groupchat', to: room, id }, sealed ?? []));
  }
  const texts = () => messagesWith({ jid: room }).map(({ body }) => body);
  await write('dinner', 'Ужин в 1');
  // The server tells the authors of what it repeats only until it has so many messages in memory.
  for (let hour = 2; hour <= 22; hour++) {
    const edit = { v: 1, kind: 'edit', targetId: 'dinner', body: `Ужин в ${hour}` } as const;
    await write(`edit-${hour}`, encodeMessageAction(edit));
  }
  await vi.waitFor(() => expect(texts()).toEqual(['Ужин в 22']), LIMIT);
  await phone.client.send(xml('presence', { to: papas, type: 'unavailable' }));
  await leave();
  await logIn(mama);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect(await sendChatMessage(room, 'Приду')).toBe('sent');
  expect(texts()).toEqual(['Ужин в 22', 'Приду']);
  expect(unreadOf({ jid: room })).toBe(1);
  await phone.stop();
});

it('shows once what a lost device has written in a room, also when the room repeats it', async () => {
  const [phone, tablet] = [await startDevice(papa, 'phone'), await startDevice(mama, 'tablet')];
  await logIn(mama);
  const room = await createMucRoom(`Ужин ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  approveMembers(room);
  const members = [mama.jid, papa.jid];
  saveRoomRecipients(mama.jid, room, members);
  deviceTrust.sendDeviceAway(mama.jid, tablet.deviceId);
  const place = { to: `${room}/tablet` };
  await tablet.client.send(xml('presence', place, xml('x', { xmlns: NS.MUC })));
  // The server tells the authors of what it repeats only until it has so many messages in memory.
  const ids = Array.from({ length: 22 }, (_, index) => `text-${index}`);
  for (const id of ids) {
    const sealed = await tablet.manager.encryptMessage(room, id, { members, messageId: id });
    await tablet.client.send(xml('message', { type: 'groupchat', to: room, id }, sealed ?? []));
  }
  const shown = () => messagesWith({ jid: room }).map(({ id, mine }) => (mine ? id : 'of others'));
  await vi.waitFor(() => expect(shown()).toEqual(ids), LIMIT);
  await tablet.client.send(xml('presence', { ...place, type: 'unavailable' }));
  await leave();
  await logIn(mama);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect(await sendChatMessage(room, 'Приду')).toBe('sent');
  expect(shown().slice(0, -1)).toEqual(ids);
  await Promise.all([phone.stop(), tablet.stop()]);
});
