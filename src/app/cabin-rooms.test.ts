import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { roomPin } from '../cabins/directory/catalog';
import { liveRoom } from '../chats/live-rooms';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { type BareJid, bareJid } from '../common/jid';
import { closePrompt, usePrompt } from '../kit/prompt';
import { useQuestion } from '../kit/question';
import { mucRoomExists } from '../messaging/rooms/configuration';
import { leaveMuc } from '../messaging/rooms/join';
import { appLog } from '../platform/log';
import { submittedForm } from '../session/data-form';
import { getXmpp } from '../session/runtime';
import { connectPeer, householdAccounts, sharedServer } from '../session/testing';
import {
  cabinDirectory,
  cabinName,
  contactOf,
  isMucSendReady,
  kickFromCabin,
  knownCabins,
  leave,
  logIn,
  revokeRoomAccess,
  roomCallManager,
  sendChatMessage,
  sendMuteRequest,
  startClient,
  toasts,
  useOpenCabin,
} from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000, interval: 50 };
const PIN = '4071';

type Client = Awaited<ReturnType<typeof openClientFrame>>['client'];

let frames: Awaited<ReturnType<typeof openClientFrame>>[] = [];

beforeEach(startClient);
afterEach(async () => {
  await leave();
  for (const frame of frames) frame.remove();
  frames = [];
  document.getElementById('toast-root')?.remove();
});

it('makes a cabin whose name and PIN nobody hears but its people', async () => {
  const server = await sharedServer();
  const { mama, papa, stranger } = await householdAccounts();
  const link = await server.openLink({ record: true });
  const papas = await openFrame();
  await Promise.all([logIn({ ...mama, wsUrl: link.wsUrl }), papas.logIn(papa)]);

  const room = await makeCabin('Кухня', [papa.jid, stranger.jid]);
  expect(useOpenCabin.getState().cabin?.room).toBe(room);
  // He has never logged in, and is no reason for a second cabin.
  expect(said().join()).toContain(stranger.user);
  expect(said().join()).not.toContain('Папа');
  expect(knownCabins()).toEqual([room]);

  await leave();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect([cabinName(room), contactOf(room)?.name]).toEqual(['Кухня', 'Кухня']);
  const heard = (await link.heard()).map(({ text }) => text).join('\n');
  expect(heard).toContain(room);
  for (const secret of ['Кухня', PIN]) {
    expect(heard).not.toContain(secret);
    expect(appLog.getText()).not.toContain(secret);
  }
});

it('leaves nothing behind of a cabin that could not be closed to others', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  let room: BareJid | undefined;
  // The line breaks between the entering and the configuration.
  getXmpp()?.on('stanza', ({ attrs: { from = '' } }) => {
    if (!from.includes('music-') || room) return;
    room = bareJid(from);
    void link.cut();
  });
  await expect(cabinDirectory.create('Кухня', { pin: PIN, see: [] })).rejects.toThrow();
  await link.restore();
  await vi.waitFor(async () => {
    expect(room && (await mucRoomExists(room))).toBe(false);
    expect(knownCabins()).toEqual([]);
  }, LIMIT);
});

it('lets a cabin go that its owner deletes, for those in it and for whoever is coming in', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  await (await sharedServer()).addContacts(olya.user, [{ jid: mama.jid, subscription: 'to' }]);
  const [papas, olyas] = [await openFrame(), await openFrame()];
  await Promise.all([logIn(mama), papas.logIn(papa), olyas.logIn(olya)]);
  const room = await makeCabin('Кухня', [papa.jid, olya.jid]);
  await Promise.all([isAsked(papas, 'Кухня'), isAsked(olyas, 'Кухня')]);
  await papas.cabinDirectory.join(room);

  const removal = cabinDirectory.remove(room);
  const coming = olyas.cabinDirectory.join(room);
  useQuestion.getState().question?.answer(true);
  expect(await removal).toBe(true);
  await coming;
  for (const client of [papas, olyas]) {
    await vi.waitFor(() => expect(client.knownCabins()).toEqual([]), LIMIT);
    expect(client.useOpenCabin.getState().cabin).toBeNull();
    expect(said(client)).toEqual(['Каюту «Кухня» удалили']);
  }
  expect([said(), knownCabins()]).toEqual([['Каюта удалена'], []]);
  expect(await mucRoomExists(room)).toBe(false);
});

it.each([
  ['deleted', 'Каюту «Кухня» удалили'],
  ['taken away', 'Вас убрали из каюты «Кухня»'],
])('says what has become of the open cabin while the line was gone: %s', async (what, news) => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  const mamas = await openFrame();
  await Promise.all([logIn({ ...papa, wsUrl: link.wsUrl }), mamas.logIn(mama)]);
  const see = [papa.jid];
  const room = await mamas.cabinDirectory.create('Кухня', { pin: PIN, see });
  if (!room) throw new Error('no cabin');
  await isAsked({ knownCabins, cabinName, toasts }, 'Кухня');
  await cabinDirectory.join(room);
  await vi.waitFor(() => expect(roomCallManager.snapshot()?.peers[0]?.state).toBe('active'), LIMIT);

  await link.cut();
  if (what === 'deleted') {
    const removal = mamas.cabinDirectory.remove(room);
    mamas.answerQuestion(true);
    await removal;
  } else {
    await mamas.revokeRoomAccess(room, papa.jid);
  }
  await link.restore();
  await vi.waitFor(() => expect(knownCabins()).toEqual([]), LIMIT);
  expect(said()).toEqual([news]);
  expect([useOpenCabin.getState().cabin, roomCallManager.snapshot()]).toEqual([null, null]);
  expect(await mucRoomExists(room)).toBe(what !== 'deleted');
});

it('undoes the room that coming in has made of a cabin deleted in that moment', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const room = bareJid(`music-${crypto.randomUUID()}@groups.${mama.domain}`);
  const phone = await connectPeer(papa);
  const occupant = { to: `${room}/papa` };
  await phone.send(xml('presence', occupant, xml('x', { xmlns: NS.MUC })));
  await phone.iqCaller.request(
    xml(
      'iq',
      { type: 'set', to: room },
      xml('query', { xmlns: NS.MUC_OWNER }, xml('x', { xmlns: NS.DATA_FORMS, type: 'submit' })),
    ),
  );
  await link.setLatency(400);
  // The room is still there when it is asked about, and goes with its last visitor.
  getXmpp()?.on('stanza', ({ name }) => {
    if (name === 'iq') void phone.stop();
  });
  expect(await cabinDirectory.join(room)).toBe(false);
  await link.setLatency(0);
  expect(await mucRoomExists(room)).toBe(false);
  expect([knownCabins(), said()]).toEqual([[], ['Каюту «Каюта» удалили']]);
});

it('lets somebody back in who was sent out, and nobody whose access was taken away', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openFrame();
  await Promise.all([logIn(mama), papas.logIn(papa)]);
  const room = await makeCabin('Кухня', [papa.jid]);
  await isAsked(papas, 'Кухня');
  await papas.cabinDirectory.join(room);
  const news = 'Вас убрали из каюты «Кухня»';

  const phone = await connectPeer(papa);
  await phone.send(xml('presence', { to: `${room}/phone` }, xml('x', { xmlns: NS.MUC })));
  const nicks = () =>
    [...liveRoom(room).occupants].flatMap(([nick, jid]) => (jid === papa.jid ? [nick] : []));
  await vi.waitFor(() => expect(nicks()).toHaveLength(2), LIMIT);
  await vi.waitFor(() => kickFromCabin(room, nicks()[0] ?? ''), LIMIT);
  await vi.waitFor(() => expect(nicks()).toEqual([]), LIMIT);
  await phone.stop();
  await vi.waitFor(() => expect(said(papas)).toEqual([news]), LIMIT);
  expect(papas.useOpenCabin.getState().cabin).toBeNull();
  expect(await papas.cabinDirectory.join(room)).toBe(true);

  await revokeRoomAccess(room, papa.jid);
  await vi.waitFor(() => expect(papas.knownCabins()).toEqual([]), LIMIT);
  expect(said(papas)).toEqual([news, news]);
  await papas.rememberRoom(room, 'Кухня');
  // He may still be on his way out.
  await vi.waitFor(async () => expect(await papas.cabinDirectory.join(room)).toBe(false), LIMIT);
  expect(said(papas)).toContain('В каюту «Кухня» вас не звали');
  await vi.waitFor(() => expect(papas.knownCabins()).toEqual([]), LIMIT);
});

it('switches a microphone off when somebody asks for it, and lets nobody keep it off', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openFrame();
  await Promise.all([logIn(mama), papas.logIn(papa)]);
  const room = await makeCabin('Кухня', [papa.jid]);
  await isAsked(papas, 'Кухня');
  await papas.cabinDirectory.join(room);
  const peer = () => roomCallManager.snapshot()?.peers[0];
  await vi.waitFor(() => expect(peer()?.state).toBe('active'), LIMIT);
  await vi.waitFor(() => expect(papas.roomCallManager.isMicOn()).toBe(true), LIMIT);

  await sendMuteRequest(room, peer()?.nick ?? '');
  await vi.waitFor(() => expect(papas.roomCallManager.isMicOn()).toBe(false), LIMIT);
  expect(said(papas)).toEqual(['Мама просит тишины: ваш микрофон в каюте выключен']);

  papas.musicRoomManager.setMicOn(true);
  await sendMuteRequest(room, peer()?.nick ?? '');
  // It comes later than the request on the same road.
  await sendChatMessage(room, 'Тише!');
  await vi.waitFor(() => expect(papas.messagesWith({ jid: room })).toHaveLength(1), LIMIT);
  expect(papas.roomCallManager.isMicOn()).toBe(true);
});

it('tells the PIN only a room that asks for it, and asks the user when it has changed', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const room = await makeCabin('Кухня', []);
  const protect = async (pin: string) => {
    const phone = await connectPeer(mama);
    await phone.iqCaller.request(passwordForm(room, pin));
    await phone.stop();
    await leave();
    await logIn({ ...mama, wsUrl: link.wsUrl });
  };
  const timesSaid = async () =>
    (await link.heard()).filter(({ text }) => text.includes(PIN)).length;

  expect(await timesSaid()).toBe(0);
  await protect(PIN);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect(await timesSaid()).toBe(1);

  await protect('9999');
  expect(await cabinDirectory.join(room)).toBe(false);
  const question = () => usePrompt.getState().request;
  expect(question()?.title).toBe('Пинкод каюты «Кухня»');
  question()?.onSubmit('1111');
  await vi.waitFor(() => expect(said()).toEqual(['Этот пинкод не подошёл']), LIMIT);
  question()?.onSubmit('9999');
  closePrompt();
  await vi.waitFor(() => expect(useOpenCabin.getState().cabin?.room).toBe(room), LIMIT);
  expect(await roomPin(room)).toBe('9999');
});

it('goes with its chat, on all devices of whoever has left it', async () => {
  const { mama, papa } = await householdAccounts();
  const papas = await openFrame();
  await Promise.all([logIn(mama), papas.logIn(papa)]);
  const [kitchen, attic] = [
    await makeCabin('Кухня', [papa.jid]),
    await makeCabin('Чердак', [papa.jid]),
  ];
  await isAsked(papas, 'Кухня', 'Чердак');
  await papas.cabinDirectory.join(attic);

  papas.deleteChat(attic);
  await vi.waitFor(() => expect(contactOf(attic)?.mucMembers).toHaveLength(1), LIMIT);
  expect(papas.useOpenCabin.getState().cabin).toBeNull();
  expect(papas.knownCabins()).toEqual([kitchen]);

  const phone = await connectPeer(papa);
  const query = xml('query', { xmlns: 'jabber:iq:register' }, xml('remove'));
  await phone.iqCaller.request(xml('iq', { type: 'set', to: kitchen }, query));
  await vi.waitFor(() => expect(papas.knownCabins()).toEqual([]), LIMIT);
  await phone.stop();
  expect(said(papas)).toEqual([]);
});

it.each([
  ['create', 600],
  ['join', 300],
])('leaves no trace for who logs in during "%s"', async (what, afterMs) => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  await logIn({ ...mama, wsUrl: link.wsUrl });
  const room = await makeCabin('Кухня', []);
  await cabinDirectory.leave();
  await leaveMuc(room);
  await link.setLatency(200);
  const action =
    what === 'join'
      ? cabinDirectory.join(room)
      : cabinDirectory.create('Чердак', { pin: PIN, see: [papa.jid] });
  const end = action.catch(() => {});
  await new Promise((resolve) => setTimeout(resolve, afterMs));
  await leave();
  await logIn(papa);
  await end;
  await cabinDirectory.refresh();
  expect([knownCabins(), useOpenCabin.getState().cabin, said()]).toEqual([[], null, []]);
  expect(usePrompt.getState().request).toBeNull();
});

/** What stands at the edge of somebody's window. */
function said(client: Pick<Client, 'toasts'> = { toasts }): (string | null)[] {
  return client.toasts().map(({ textContent }) => textContent);
}

async function openFrame(): Promise<Client> {
  const frame = await openClientFrame();
  frames.push(frame);
  return frame.client;
}

async function makeCabin(name: string, see: readonly BareJid[]): Promise<BareJid> {
  const room = await cabinDirectory.create(name, { pin: PIN, see });
  if (!room) throw new Error('no cabin');
  return room;
}

/** The invitations have come, and the user has been told. */
async function isAsked(
  client: Pick<Client, 'knownCabins' | 'cabinName' | 'toasts'>,
  ...names: string[]
): Promise<void> {
  await vi.waitFor(() => {
    expect(client.knownCabins().map(client.cabinName).sort()).toEqual(names);
    for (const name of names) expect(said(client).join()).toContain(name);
  }, LIMIT);
}

function passwordForm(to: BareJid, pin: string): XmlElement {
  const form = submittedForm(`${NS.MUC}#roomconfig`, {
    'muc#roomconfig_passwordprotectedroom': '1',
    'muc#roomconfig_roomsecret': pin,
  });
  return xml('iq', { type: 'set', to }, xml('query', { xmlns: NS.MUC_OWNER }, form));
}
