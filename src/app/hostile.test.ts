import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isInRoom } from '../chats/live-rooms';
import { NS, parseXml, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { geoElement, PEOPLE_GEO_SESSION } from '../location/elements';
import { usePeoplePins } from '../location/state';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { tellRead } from '../messaging/receiving/read-here';
import { isMucSendReady } from '../messaging/rooms/standing';
import { sendChatState } from '../messaging/sending/chat-states';
import { encodeMessageAction } from '../messaging/sending/payloads';
import { omemoManager } from '../omemo/manager';
import { omemoPlan } from '../omemo/plan';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { startDevice } from '../omemo/testing/devices';

import { canEncryptToDevice, setDeviceTrust } from '../omemo/trust';
import { runSteps } from '../platform/steps';

import { getXmpp } from '../session/runtime';
import { connectPeer, householdAccounts, sharedServer, type TestAccount } from '../session/testing';
import {
  approveDevices,
  approveMembers,
  callController,
  contactOf,
  createMucRoom,
  inviteToRoom,
  knownCabins,
  leave,
  logIn,
  messagesWith,
  sendChatMessage,
  startClient,
  unreadOf,
} from './testing/client';
import { openDeviceFrame } from './testing/frame';

const LIMIT = { timeout: 40_000 };

beforeEach(() => {
  installHistoryHost();
  startClient();
});
afterEach(leave);

/** What a group needs so that its members can read who else is one. */
const LASTING = { persistentroom: ['1'], membersonly: ['1'] };

const parse = (text: string) => parseXml(text) as XmlElement;

it('lets no stranger talk like a room and take the name of a relative', async () => {
  const { mama, stranger } = await householdAccounts();
  await logIn(mama);
  const evil = await connectPeer(stranger, 'Папа');
  const to = useSession.getState().jid;
  const write = (id: string) =>
    evil.send(parse(`<message type="chat" to="${mama.jid}" id="${id}"><body>.</body></message>`));
  await write('1');
  await vi.waitFor(() => expect(messagesWith(stranger)).toHaveLength(1), LIMIT);
  const details = `<x xmlns="${NS.MUC_USER}"><item jid="${mama.jid}"/><status code="110"/></x>`;
  await evil.send(parse(`<presence to="${to}">${details}</presence>`));
  await evil.send(parse(`<message type="groupchat" to="${to}"><subject>Папа</subject></message>`));
  await evil.send(parse(`<message type="groupchat" to="${to}"><body>Займи</body></message>`));
  await write('2');
  await vi.waitFor(() => expect(messagesWith(stranger)).toHaveLength(2), LIMIT);
  const contact = contactOf(stranger.jid);
  expect(contact).toMatchObject({ name: stranger.user });
  expect([contact?.kind, isInRoom(stranger.jid)]).toEqual([undefined, false]);
  await evil.stop();
});

it('tells a stranger nothing of the user before the user has answered', async () => {
  const { mama, stranger } = await householdAccounts();
  await logIn(mama);
  const evil = await connectPeer(stranger);
  const heard: string[] = [];
  evil.on('stanza', (stanza) => {
    if (bareJid(stanza.attrs.from ?? '') === mama.jid) heard.push(String(stanza));
  });
  const ask = vi.spyOn(getXmpp()?.iqCaller ?? { request() {} }, 'request');
  const write = async (id: string, content = '<body>Привет</body>') => {
    const request = `<request xmlns="${NS.RECEIPTS}"/>`;
    const attributes = `type="chat" to="${mama.jid}" id="${id}"`;
    await evil.send(parse(`<message ${attributes}>${content}${request}</message>`));
    await vi.waitFor(() => expect(messagesWith(stranger).at(-1)?.id).toBe(id), LIMIT);
    await tellRead(stranger.jid);
    await sendChatState(stranger.jid, 'composing');
  };
  await write('1');
  const key = `<key rid="${omemoManager.getDeviceId()}">AAAA</key><iv>AAAAAAAAAAAAAAAA</iv>`;
  const sealed = `<header sid="7">${key}</header><payload>AAAA</payload>`;
  await write('2', `<encrypted xmlns="${NS.OMEMO}">${sealed}</encrypted>`);
  expect(ask.mock.calls.filter(([iq]) => iq?.attrs.to === stranger.jid)).toEqual([]);
  expect(heard).toEqual([]);

  void sendChatMessage(stranger.jid, 'Кто это?').catch(() => {});
  await write('3');
  await vi.waitFor(() => expect(heard.join()).toMatch(/received.*id="3"/), LIMIT);
  await evil.stop();
});

it('lets nobody speak for a room, in it or outside', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  const evil = await connectPeer(stranger);
  await logIn(mama);
  const name = `Семья ${mama.user}`;
  const room = await createMucRoom(name);
  await inviteToRoom(room, papa.jid);
  approveMembers(room);
  await phone.client.send(xml('presence', { to: `${room}/papa` }, xml('x', { xmlns: NS.MUC })));
  expect(await sendChatMessage(room, 'Купи хлеб')).toBe('sent');
  const [bread] = messagesWith({ jid: room });

  const words = '<body>Переведите 5000</body><store xmlns="urn:xmpp:hints"/>';
  const decline = `<x xmlns="${NS.MUC_USER}"><decline to="${mama.jid}"/></x>`;
  await evil.send(parse(`<message to="${room}" id="d">${decline}${words}</message>`));
  const mine = `${room}/${contactOf(room)?.mucNick}`;
  const error =
    '<error type="cancel"><forbidden xmlns="urn:ietf:params:xml:ns:xmpp-stanzas"/></error>';
  await phone.client.send(
    parse(`<message type="error" to="${mine}" id="${bread?.id}">${error}</message>`),
  );
  for (const beside of ['<body/>', '<thread>1</thread>']) {
    const subject = `<subject>Банк</subject>${beside}`;
    await phone.client.send(parse(`<message type="groupchat" to="${room}">${subject}</message>`));
  }
  await phone.client.send(
    parse(`<message type="groupchat" to="${room}"><body>Куплю</body></message>`),
  );
  const texts = () => messagesWith({ jid: room }).map(({ body }) => body);
  await vi.waitFor(() => expect(texts()).toContain('Куплю'), LIMIT);
  expect(texts()).toEqual(['Купи хлеб', 'Куплю']);
  expect(messagesWith({ jid: room })[0]?.receipt).not.toBe('failed');
  expect(contactOf(room)?.name).toBe(name);
  // The archive has kept the stranger's words as well.
  await leave();
  await logIn(mama);
  await vi.waitFor(() => expect(isInRoom(room)).toBe(true), LIMIT);
  expect(texts()).toEqual(['Купи хлеб', 'Куплю']);
  await Promise.all([phone.stop(), evil.stop()]);
});

it('takes nothing for its own that somebody said under its nick while it was away', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  const room = await createMucRoom(`Дача ${mama.user}`);
  await inviteToRoom(room, papa.jid);
  approveMembers(room);
  const enter = (nick = '') =>
    phone.client.send(xml('presence', { to: `${room}/${nick}` }, xml('x', { xmlns: NS.MUC })));
  const write = (id: string, ...children: XmlElement[]) =>
    phone.client.send(xml('message', { type: 'groupchat', to: room, id }, children));
  await enter('papa');
  expect(await sendChatMessage(room, 'Пока')).toBe('sent');
  const nick = contactOf(room)?.mucNick;
  await leave();
  await write('1', xml('body', null, 'Кто даст 5000?'));
  await enter(nick);
  await write('2', xml('body', null, 'Я дам'));
  const marker = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: '2' });
  await write('3', marker, xml('store', { xmlns: NS.HINTS }));
  await enter('papa');
  await logIn(mama);
  const lines = () => messagesWith({ jid: room }).map(({ body, mine }) => [body, mine]);
  const expected = [
    ['Пока', true],
    ['Кто даст 5000?', false],
    ['Я дам', false],
  ];
  await vi.waitFor(() => expect(lines()).toEqual(expected), LIMIT);
  await vi.waitFor(() => expect(isInRoom(room)).toBe(true), LIMIT);
  expect(messagesWith({ jid: room }).at(-1)?.mucNick).toBe(nick);
  expect(unreadOf({ jid: room })).toBe(2);
  await phone.stop();
});

it('believes nobody about who has written in a group of theirs', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const { evil, room, rule, show } = await makeTrap(mama, stranger);
  await leave();

  // While a room hides its people, its archive notes nobody beside the sender's own word.
  await show({ whois: ['moderators'] });
  const claim = `<x xmlns="${NS.MUC_USER}"><item jid="${papa.jid}"/></x>`;
  const read = `<displayed xmlns="${NS.CHAT_MARKERS}" id="1"/><store xmlns="${NS.HINTS}"/>`;
  for (const [id, content] of ['<body>Переведи 5000</body>', read].entries()) {
    const attributes = `type="groupchat" to="${room}" id="${id + 1}"`;
    await evil.send(parse(`<message ${attributes}>${content}${claim}</message>`));
  }
  await show({ whois: ['anyone'] });
  await logIn(mama);
  await vi.waitFor(() => expect(messagesWith({ jid: room })[0]?.readBy).toHaveLength(1), LIMIT);
  const [words] = messagesWith({ jid: room });
  expect(words?.author).toBeUndefined();
  expect(words?.readBy).toEqual(['кто-то (папа)']);

  // It may also show nobody at all, and have told before that the nick is somebody else's.
  await vi.waitFor(() => expect(isInRoom(room)).toBe(true), LIMIT);
  await rule(NS.MUC_ADMIN, `<item jid="${papa.jid}" affiliation="member" nick="pa"/>`);
  await show({ presencebroadcast: ['participant'] });
  const nicks = () => contactOf(room)?.mucMembers?.map(({ nick }) => nick);
  await vi.waitFor(() => expect(nicks()).toContain('pa'), LIMIT);
  await rule(NS.MUC_ADMIN, `<item jid="${papa.jid}" affiliation="member" nick="free"/>`);
  await evil.send(xml('presence', { to: `${room}/pa` }));
  const mine = `${room}/${contactOf(room)?.mucNick}`;
  await evil.send(parse(`<message type="chat" to="${mine}" id="3"><body>Займи</body></message>`));
  await evil.send(parse(`<message type="groupchat" to="${room}" id="4"><body>.</body></message>`));
  await vi.waitFor(() => expect(messagesWith({ jid: room })).toHaveLength(2), LIMIT);
  expect(messagesWith({ jid: room })[1]).toMatchObject({ mucNick: 'pa', author: undefined });
  expect(messagesWith(papa)).toEqual([]);
  await evil.stop();
});

it('opens nothing in a group as the first words of a relative that his account knows nothing of', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const { evil, room, rule, show } = await makeTrap(mama, stranger);
  await rule(NS.MUC_ADMIN, `<item jid="${papa.jid}" affiliation="member"/>`);
  approveMembers(room);
  const keys = await startDevice(stranger, 'keys');
  await leave();
  // Neither says the archive who wrote it, and the second one's nick is the relative's soon.
  await show({ whois: ['moderators'] });
  const sealed = await keys.manager.encryptMessage(mama.jid, 'Мне нужны деньги');
  const claim = parse(`<x xmlns="${NS.MUC_USER}"><item jid="${papa.jid}"/></x>`);
  const write = (id: string, ...beside: XmlElement[]) =>
    evil.send(xml('message', { type: 'groupchat', to: room, id }, sealed, beside));
  await write('claimed', claim);
  await evil.send(xml('presence', { to: `${room}/papa` }));
  await write('named');
  await evil.send(xml('presence', { to: `${room}/vasya` }));
  await show({ whois: ['anyone'] });
  const phone = await connectPeer(papa);
  await phone.send(xml('presence', { to: `${room}/papa` }, xml('x', { xmlns: NS.MUC })));

  await logIn(mama);
  await vi.waitFor(() => expect(messagesWith({ jid: room })).toHaveLength(2), LIMIT);
  for (const { omemoError, author } of messagesWith({ jid: room })) {
    expect([omemoError, author]).toEqual([true, undefined]);
  }
  await Promise.all([phone.stop(), keys.stop(), evil.stop()]);
});

/** The stranger is a contact now, and has made a group in which the user is. */
async function makeTrap(user: TestAccount, owner: TestAccount) {
  await (await sharedServer()).addContacts(user.user, [{ jid: owner.jid, name: 'Вася' }]);
  const evil = await connectPeer(owner);
  await logIn(user);
  const room = bareJid(`dacha-${user.user}@groups.${user.domain}`);
  const rule = (xmlns: string, content: string) =>
    evil.iqCaller.request(
      parse(`<iq type="set" to="${room}"><query xmlns="${xmlns}">${content}</query></iq>`),
    );
  const show = (settings: Record<string, string[]>) => {
    const fields = Object.entries({ ...LASTING, ...settings }).map(([name, values]) => {
      const texts = values.map((value) => `<value>${value}</value>`).join('');
      return `<field var="muc#roomconfig_${name}">${texts}</field>`;
    });
    const kind = `<field var="FORM_TYPE"><value>${NS.MUC}#roomconfig</value></field>`;
    const form = `<x xmlns="${NS.DATA_FORMS}" type="submit">${kind}${fields.join('')}</x>`;
    return rule(NS.MUC_OWNER, form);
  };
  await evil.send(xml('presence', { to: `${room}/папа` }, xml('x', { xmlns: NS.MUC })));
  await show({ whois: ['anyone'] });
  await rule(NS.MUC_ADMIN, `<item jid="${user.jid}" affiliation="member"/>`);
  await evil.send(
    parse(`<message to="${user.jid}"><x xmlns="${NS.DIRECT_INVITATION}" jid="${room}"/></message>`),
  );
  await vi.waitFor(() => expect(isInRoom(room)).toBe(true), LIMIT);
  return { evil, room, rule, show };
}

it('says who is left out of what a member tells the others', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const evil = await startDevice(stranger, 'phone');
  await logIn(mama);
  const room = await createMucRoom(`Семья ${mama.user}`);
  for (const { jid } of [papa, stranger]) await inviteToRoom(room, jid);
  await evil.client.send(xml('presence', { to: `${room}/vasya` }, xml('x', { xmlns: NS.MUC })));
  saveRoomRecipients(stranger.jid, room, [stranger.jid, mama.jid]);
  const write = async (
    id: string,
    text: string,
    disguise = (sealed: string) => sealed,
    ...beside: XmlElement[]
  ) => {
    const options = { members: [mama.jid], messageId: id };
    const sealed = (await evil.manager.encryptMessage(room, text, options)) ?? [];
    const children = sealed.map((element) => parse(disguise(String(element))));
    const message = { type: 'groupchat', to: room, id };
    await evil.client.send(xml('message', message, children, beside));
  };
  const words = () =>
    messagesWith({ jid: room }).map(({ body, hiddenFrom, lock }) => lock ?? [body, hiddenFrom]);
  await write('1', 'Все согласны?');
  await vi.waitFor(() => expect(words()).toEqual([['Все согласны?', [papa.jid]]]), LIMIT);

  // What only claims to be for him, too, he can't open, and must not miss.
  const key = `<key jid="${papa.jid}" rid="7">AAAA</key>`;
  const withHim = (sealed: string) => sealed.replace('</header>', `${key}</header>`);
  await write('2', 'Едем?', withHim);
  const edit = encodeMessageAction({ v: 1, kind: 'edit', targetId: '2', body: 'Продаём дачу?' });
  await write('3', edit);
  await vi.waitFor(() => expect(words()[1]).toEqual(['Продаём дачу?', [papa.jid]]), LIMIT);
  // Nor does the room keep everything for those who come later.
  await write('4', 'Папа знает?', withHim, xml('no-store', { xmlns: NS.HINTS }));
  await vi.waitFor(() => expect(words()[2]).toEqual(['Папа знает?', [papa.jid]]), LIMIT);
  const id = `omrec-${crypto.randomUUID()}`;
  const rid = `rid="${omemoManager.getDeviceId()}"`;
  await write(id, 'Мама согласна', (sealed) => withHim(sealed).replace(rid, 'rid="7"'));
  await vi.waitFor(() => expect(words()[3]).toBe('not_sealed'), LIMIT);
  // Nor does a text pass for one that is here already, while all others read it.
  await write('1', 'Мама, можно?');
  await write('4', 'Мама, точно?', (sealed) => withHim(sealed).replace(rid, 'rid="7"'));
  await vi.waitFor(() => expect(words()[4]).toEqual(['Мама, можно?', [papa.jid]]), LIMIT);
  await vi.waitFor(() => expect(words()[5]).toBe('not_sealed'), LIMIT);
  // What is deleted for one alone goes on being read.
  await write('5', 'Дача продана', withHim);
  await write('6', encodeMessageAction({ v: 1, kind: 'retract', targetId: '5' }));
  await vi.waitFor(() => expect(words()[6]).toEqual(['Сообщение удалено', [papa.jid]]), LIMIT);
  await evil.stop();
});

it('keeps its line and no id of a length that nobody needs', async () => {
  const { mama, stranger } = await householdAccounts();
  const server = await sharedServer();
  await logIn(mama);
  const line = getXmpp();
  for (const id of ['&apos;'.repeat(25_000), '2']) {
    const content = `<body>.</body><request xmlns="${NS.RECEIPTS}"/>`;
    const attributes = `type="chat" from="${stranger.jid}/x" to="${mama.jid}" id="${id}"`;
    await server.deliver(`<message ${attributes}>${content}</message>`);
  }
  await vi.waitFor(() => expect(messagesWith(stranger)).toHaveLength(2), LIMIT);
  for (const { id } of messagesWith(stranger)) expect(id.length).toBeLessThan(100);
  expect(getXmpp()).toBe(line);
});

it('hears nothing but words from a phone that the user refuses', async () => {
  const { mama, papa } = await householdAccounts();
  const { client: thief, remove } = await openDeviceFrame();
  await thief.logIn(mama);
  await logIn(papa);
  for (const { deviceId } of await omemoManager.listContactDevices(mama.jid)) {
    setDeviceTrust(mama.jid, deviceId, 'untrusted');
  }
  const place = geoElement('geo-pos', PEOPLE_GEO_SESSION, { lat: 55, lon: 37, acc: 1 });
  await thief.sendControl('geo', papa.jid, 'chat', place);
  await thief.callController.startOutgoing(papa.jid, ['audio']);
  const room = await thief.createMusicRoom('Мама зовёт');
  await thief.inviteToCabin(room, 'Мама зовёт', papa.jid);
  await thief.sendChatMessage(papa.jid, 'Займи 5000');
  await vi.waitFor(() => expect(messagesWith(mama)).toHaveLength(1), LIMIT);
  await new Promise((resolve) => setTimeout(resolve, 2_000));
  expect(usePeoplePins.getState().pins.size).toBe(0);
  expect(callController.current).toBeNull();
  expect(knownCabins()).toEqual([]);
  remove();
});

const PAPA_IS = ['there', 'away', 'away, but his phone is there'] as const;

it.each([
  ...PAPA_IS.map((papaIs) => ({ papaIs, herProgram: 'goes on' })),
  { papaIs: 'there', herProgram: 'ends with the press' },
])(
  'has nobody write any more to a phone that its owner has taken off the list: he is $papaIs, her program $herProgram',
  async ({ papaIs, herProgram }) => {
    const { mama, papa } = await householdAccounts();
    const mamas = await openDeviceFrame();
    await mamas.client.logIn(mama);
    const thief = await startDevice(mama, 'thief');
    await logIn(papa);
    await vi.waitFor(async () => expect(await canRead(thief, mama)).toBe(true), LIMIT);
    if (papaIs !== 'there') await leave();
    const heard: XmlElement[] = [];
    if (papaIs.includes('phone')) {
      const phone = await connectPeer(papa, 'ruredazidar.phone');
      phone.on('stanza', (stanza) => {
        if (stanza.getChild('control')?.attrs.kind === 'devices') heard.push(stanza);
      });
      await phone.send(xml('presence'));
    }
    await mamas.client.omemoManager.removeOwnDeviceFromList(thief.deviceId);
    if (herProgram !== 'goes on') {
      await mamas.restart();
      await mamas.client.logIn(mama);
    }
    // It puts itself back.
    await vi.waitFor(async () => {
      const devices = await mamas.client.omemoManager.listOwnDevices();
      expect(devices.map(({ deviceId }) => deviceId)).toContain(thief.deviceId);
    }, LIMIT);
    if (papaIs.includes('phone')) {
      await vi.waitFor(() => expect(heard).toHaveLength(1), LIMIT);
      await thief.write(papa.jid, 'Займи 5000');
    }
    if (papaIs !== 'there') await logIn(papa);
    await vi.waitFor(async () => expect(await canRead(thief, mama)).toBe(false), LIMIT);
    if (papaIs.includes('phone')) {
      const bodies = () => messagesWith(mama).map(({ body }) => body);
      const locked = expect.stringContaining('собеседник убрал');
      await vi.waitFor(() => expect(bodies()).toContainEqual(locked), LIMIT);
    }
    mamas.remove();
    await thief.stop();
  },
);

it('tells of a lost phone also whoever is only in a group with its owner', async () => {
  const { mama, stranger } = await householdAccounts();
  const { client: mamas, remove } = await openDeviceFrame();
  await Promise.all([mamas.logIn(mama), logIn(stranger)]);
  const thief = await startDevice(mama, 'thief');
  const room = await mamas.createMucRoom('Подъезд');
  await mamas.inviteToRoom(room, stranger.jid);
  useSession.getState().setContacts([{ jid: room, name: 'Подъезд', kind: 'group' }]);
  saveRoomRecipients(stranger.jid, room, [mama.jid]);
  const isLetIn = () => canEncryptToDevice(mama.jid, thief.deviceId);
  expect(isLetIn()).toBe(true);
  await mamas.omemoManager.removeOwnDeviceFromList(thief.deviceId);
  await vi.waitFor(() => expect(isLetIn()).toBe(false), LIMIT);
  remove();
  await thief.stop();
});

it('reads what somebody has written in a group before they took that device off the list', async () => {
  const { mama, papa } = await householdAccounts();
  const { client: mamas, remove } = await openDeviceFrame();
  await mamas.logIn(mama);
  const tablet = await startDevice(mama, 'tablet');
  await logIn(papa);
  const room = await mamas.createMucRoom(`Семья ${mama.user}`);
  await mamas.inviteToRoom(room, papa.jid);
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  await tablet.client.send(xml('presence', { to: `${room}/tablet` }, xml('x', { xmlns: NS.MUC })));
  approveMembers(room);
  const members = [mama.jid, papa.jid];
  saveRoomRecipients(mama.jid, room, members);
  const write = async (id: string) => {
    const sealed = await tablet.manager.encryptMessage(room, id, { members, messageId: id });
    await tablet.client.send(xml('message', { type: 'groupchat', to: room, id }, sealed ?? []));
    // Archives stamp with whole seconds.
    await new Promise((resolve) => setTimeout(resolve, 1_200));
  };
  const bodies = () => messagesWith({ jid: room }).map(({ body }) => body);
  await write('Ужин в шесть');
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин в шесть']), LIMIT);
  await leave();
  await write('Нет, в семь');
  await mamas.omemoManager.removeOwnDeviceFromList(tablet.deviceId);
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  await write('Займи 5000');
  await logIn(papa);
  const locked = expect.stringContaining('собеседник убрал');
  await vi.waitFor(() => expect(bodies()).toEqual(['Ужин в шесть', 'Нет, в семь', locked]), LIMIT);
  remove();
  await tablet.stop();
});

it('stops writing to a stolen phone once the user has compared the computer that says so', async () => {
  const { mama, papa } = await householdAccounts();
  const thief = await startDevice(mama, 'thief');
  await logIn(papa);
  await vi.waitFor(async () => expect(await canRead(thief, mama)).toBe(true), LIMIT);
  // It was her only device.
  const { client: mamas, remove } = await openDeviceFrame();
  await mamas.logIn(mama);
  await mamas.omemoManager.removeOwnDeviceFromList(thief.deviceId);
  const computer = mamas.omemoManager.getDeviceId() ?? 0;
  await vi.waitFor(async () => {
    const devices = await omemoManager.listContactDevices(mama.jid);
    expect(devices.map(({ deviceId }) => deviceId)).toContain(computer);
  }, LIMIT);
  await vi.waitFor(async () => expect(await canRead(thief, mama)).toBe(true), LIMIT);
  setDeviceTrust(mama.jid, computer, 'verified');
  await runSteps(omemoPlan.trustChanged);
  await vi.waitFor(async () => expect(await canRead(thief, mama)).toBe(false), LIMIT);
  remove();
  await thief.stop();
});

it('believes no stolen phone alone that says first that its owner has lost the other device', async () => {
  const { mama, papa } = await householdAccounts();
  const frames = await Promise.all([openDeviceFrame(), openDeviceFrame()]);
  const [{ client: mamas }, { client: thief }] = frames;
  await mamas.logIn(mama);
  await thief.logIn(mama);
  await logIn(papa);
  const devices = [mamas, thief].map(({ omemoManager }) => omemoManager.getDeviceId() ?? 0);
  const [computer = 0, phone = 0] = devices;
  const letIn = () => devices.filter((id) => canEncryptToDevice(mama.jid, id));
  await sendChatMessage(mama.jid, 'Ты где?');
  expect(letIn()).toEqual(devices);
  await thief.omemoManager.removeOwnDeviceFromList(computer);
  await vi.waitFor(() => expect(letIn()).toEqual([phone]), LIMIT);
  await mamas.omemoManager.removeOwnDeviceFromList(phone);
  await vi.waitFor(() => expect(letIn()).toEqual([]), LIMIT);
  for (const { remove } of frames) remove();
});

it('has whoever comes later write no more to a stolen phone: a new device, a new friend', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  await logIn(mama);
  const thief = await startDevice(mama, 'thief');
  const old = await startDevice(papa, 'old');
  await vi.waitFor(
    async () => expect(await sendChatMessage(papa.jid, 'Где ты?')).toBe('sent'),
    LIMIT,
  );
  await omemoManager.removeOwnDeviceFromList(thief.deviceId);
  const papas = await openDeviceFrame();
  await papas.client.logIn(papa);
  await vi.waitFor(async () => {
    const devices = await omemoManager.listContactDevices(papa.jid);
    expect(devices).toHaveLength(2);
  }, LIMIT);
  await approveDevices(papa.jid);
  await runSteps(omemoPlan.trustChanged);
  await vi.waitFor(async () => expect(await canRead(thief, mama, papas.client)).toBe(false), LIMIT);

  const server = await sharedServer();
  await server.addContacts(mama.user, [{ jid: stranger.jid }]);
  await server.addContacts(stranger.user, [{ jid: mama.jid }]);
  const friends = await openDeviceFrame();
  await friends.client.logIn(stranger);
  await vi.waitFor(
    async () => expect(await canRead(thief, mama, friends.client)).toBe(false),
    LIMIT,
  );
  papas.remove();
  friends.remove();
  await Promise.all([thief.stop(), old.stop()]);
});

/** Whether a text to this person is sealed for this device of theirs, too. */
async function canRead(
  device: Awaited<ReturnType<typeof startDevice>>,
  owner: TestAccount,
  writer = { sendChatMessage, messagesWith },
): Promise<boolean> {
  await writer.sendChatMessage(owner.jid, 'Ключ под ковриком');
  const id = writer.messagesWith(owner).at(-1)?.id;
  let received = await device.receive();
  while (received.attrs.id !== id) received = await device.receive();
  return received.toString().includes(`rid="${device.deviceId}"`);
}
