import { beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { parseXml, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { compareClocks } from '../../session/compare-clocks';
import { nextConnection } from '../../session/guard';
import { setLocalJid, setXmpp, type XmppClient } from '../../session/runtime';
import { advanceMamSyncPoint, noteCatchUpEnd } from '../archive/sync-point';
import { noteEntering } from '../rooms/standing';
import { deleteMessageForMe } from '../sending/message-actions';
import { messagesTakenIn, takeChatMessage } from './incoming';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');
const SEALED = '<encrypted xmlns="eu.siacs.conversations.axolotl"><payload>x</payload></encrypted>';

const session = () => useSession.getState();
const messages = (peer = PEER) => session().messages[conversationKey(ME, peer)] ?? [];
const contact = (jid: string) => findContact(session().contacts, jid);

/** Opens each sealed message when the test says so, by its id. */
const opening = new Map<string, (text: string | null) => void>();

function arrive(attributes: string, content: string): void {
  const stanza = parseXml(`<message to="${ME}" ${attributes}>${content}</message>`);
  if (!stanza) throw new Error('test stanza is not XML');
  takeChatMessage(stanza);
}

function action(targetId: string, body: string): string {
  const record = { v: 1, kind: 'edit', targetId, body };
  return `urn:orvanta:message-action:1\n${JSON.stringify(record)}`;
}

beforeEach(() => {
  nextConnection();
  session().reset();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
  setLocalJid(`${ME}/desk`);
  session().setOnline(`${ME}/desk`);
  opening.clear();
  omemoManager.decryptMessage = (stanza) =>
    new Promise((resolve) => opening.set(stanza.attrs.id ?? '', resolve));
});

it('takes messages in as they came, however long each needs to open', async () => {
  await noteCatchUpEnd(false);
  for (const id of ['m1', 'm2', 'm3'])
    arrive(`type="chat" from="${PEER}/phone" id="${id}"`, SEALED);
  opening.get('m3')?.('третий');
  opening.get('m2')?.(action('m1', 'исправлен'));
  await new Promise((resolve) => setTimeout(resolve));
  expect(messages()).toEqual([]);
  opening.get('m1')?.('первый');
  await messagesTakenIn();
  expect(messages().map(({ body }) => body)).toEqual(['исправлен', 'третий']);
  expect(contact(PEER)?.unread).toBe(2);
});

it('keeps the order of letters that carry one stamp, also when newer ones are there', async () => {
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  const stamp = `${new Date(Date.now() - 3_600_000).toISOString().slice(0, -5)}Z`;
  const delay = `<delay xmlns="urn:xmpp:delay" from="household.test" stamp="${stamp}"/>`;
  const say = (id: string, kept = '') =>
    arrive(`type="chat" from="${PEER}/phone" id="${id}"`, `<body>${id}</body>${kept}`);
  const letters = ['m3', 'm1', 'm2'];
  for (const id of letters) say(id, delay);
  say('new');
  await noteCatchUpEnd(false);
  await vi.waitFor(() => expect(messages()).toHaveLength(4));
  expect(messages().map(({ body }) => body)).toEqual([...letters, 'new']);
});

it('loses nothing with a message that has taken the id of another', async () => {
  const own = { from: ME, to: PEER, body: 'Адрес дачи', ts: 1, mine: true };
  session().addMessage({ ...own, id: 'm1' });
  const archived = `<stanza-id xmlns="urn:xmpp:sid:0" by="${ME}" id="a1"/>`;
  arrive(`type="chat" from="${PEER}/phone" id="m1"`, SEALED + archived);
  opening.get('m1')?.('Удали это');
  await messagesTakenIn();
  expect(messages()).toHaveLength(2);
  deleteMessageForMe(PEER, messages()[1]?.id ?? '');
  expect(messages()).toMatchObject([{ body: 'Адрес дачи' }]);
});

it('lets an edit wait for the older ones that are still being fetched', async () => {
  session().addMessage({ id: 'm1', from: PEER, to: ME, body: 'первый', ts: 1, mine: false });
  arrive(`type="chat" from="${PEER}/phone" id="e1"`, SEALED);
  opening.get('e1')?.(action('m1', 'исправлен'));
  await messagesTakenIn();
  expect(messages()).toMatchObject([{ body: 'первый' }]);
  await noteCatchUpEnd(false);
  await vi.waitFor(() => expect(messages()).toMatchObject([{ body: 'исправлен' }]));
});

it('gives nothing of one account to the next', async () => {
  const ids = Array.from({ length: 20 }, (_, index) => `m${index}`);
  for (const id of ids) arrive(`type="chat" from="${PEER}/phone" id="${id}"`, SEALED);
  session().reset();
  session().setOnline('clara@household.test/desk');
  for (const id of ids) opening.get(id)?.('тайна');
  await messagesTakenIn();
  expect(session().messages).toEqual({});
  expect(session().contacts).toEqual([]);
});

it('confirms nothing for the next account while a phone says whether the chat is seen', async () => {
  const sent: string[] = [];
  const send = async (stanza: XmlElement) => void sent.push(String(stanza));
  setXmpp({ send, isTaken: async () => true } as unknown as XmppClient);
  const appCovered = vi.fn(() => {
    session().reset();
    session().setOnline('clara@household.test/desk');
  });
  const phone = startPhone({ KeepAlive: { appCovered } });
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  session().setActive(PEER);
  const request = '<request xmlns="urn:xmpp:receipts"/>';
  arrive(`type="chat" from="${PEER}/phone" id="m1"`, SEALED + request);
  opening.get('m1')?.('Привет');
  await messagesTakenIn();
  phone.stop();
  setXmpp(null);
  expect(appCovered).toHaveBeenCalled();
  expect(sent).toEqual([]);
});

it('shows that a message was refused, and believes only the one who could', async () => {
  const own = { from: ME, to: PEER, body: 'Привет', ts: 1, mine: true, receipt: 'sent' } as const;
  session().addMessage({ ...own, id: 'm1' });
  session().addMessage({ ...own, id: 'm2', receipt: 'displayed' });
  // Another device has written it, and only the server says that it was for this person.
  session().addMessage({ ...own, id: 'm3', authenticatedSender: ME });
  const error =
    '<error type="cancel"><item-not-found xmlns="urn:ietf:params:xml:ns:xmpp-stanzas"/></error>';
  arrive('type="error" from="mallory@household.test" id="m1"', error);
  expect(session().findOwnMessage('m1')?.receipt).toBe('sent');
  arrive(`type="error" from="${PEER}" id="m1"`, `${error}<body>Привет</body>`);
  for (const id of ['m2', 'm3']) arrive(`type="error" from="${PEER}" id="${id}"`, error);
  expect(messages()).toMatchObject([
    { receipt: 'failed', sendError: 'Сообщение не принято: такого адреса нет' },
    { receipt: 'displayed' },
    { receipt: 'sent' },
  ]);
});

it('knows from the room that an own message has arrived there after all', async () => {
  noteEntering([ROOM]);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session().setMucJoined(ROOM, true);
  const own = { id: 'm1', from: ME, to: ROOM, body: 'Привет', ts: 1, mine: true, mucNick: 'Аня' };
  session().addMessage({ ...own, receipt: 'failed', sendError: 'Не отправилось' });
  arrive(`type="groupchat" from="${ROOM}/Аня" id="m1"`, SEALED);
  await messagesTakenIn();
  const [message] = messages(ROOM);
  expect([message?.receipt, message?.sendError, message?.encrypted]).toEqual([
    undefined,
    undefined,
    true,
  ]);
});

it('counts what a room repeats only when it is new here', async () => {
  const say = (id: string, agoMs: number) => {
    const stamp = new Date(Date.now() - agoMs).toISOString();
    const delay = `<delay xmlns="urn:xmpp:delay" from="${ROOM}" stamp="${stamp}"/>`;
    arrive(`type="groupchat" from="${ROOM}/Боря" id="${id}"`, `<body>${id}</body>${delay}`);
  };
  noteEntering([ROOM]);
  useChatPrefs.getState().setReadState(ROOM, { readUpToTs: Date.now() - 60_000 });
  say('old', 90_000);
  say('missed', 30_000);
  say('live', 9_000);
  await messagesTakenIn();
  expect(contact(ROOM)).toMatchObject({ kind: 'group', name: 'family', unread: 2 });
});

it('believes a date only from who has kept the message', async () => {
  const delay = (from: string, stamp: string) =>
    `<delay xmlns="urn:xmpp:delay" from="${from}" stamp="${stamp}"/>`;
  const april = '2024-04-01T00:00:00Z';
  const [future, kept] = ['2099-01-01T00:00:00Z', '2026-01-01T00:00:00Z'];
  const time = `<time xmlns="urn:xmpp:time"><utc>${new Date().toISOString()}</utc></time>`;
  const request = async () => parseXml(`<iq>${time}</iq>`);
  setXmpp({ iqCaller: { request } } as unknown as XmppClient);
  await compareClocks();
  setXmpp(null);
  await advanceMamSyncPoint({ lastTs: Date.parse('2025-01-01') });
  await noteCatchUpEnd(false);
  const cases: [string, string, string?][] = [
    [`type="chat" from="${PEER}/phone"`, delay(PEER, april)],
    [`type="chat" from="${PEER}/phone"`, delay('household.test', april)],
    [`type="chat" from="${PEER}/phone"`, delay(ME, future)],
    [`type="groupchat" from="${ROOM}/Боря"`, delay(`${ROOM}/Боря`, april)],
    [`type="chat" from="${PEER}/phone"`, delay(PEER, april) + delay(ME, kept), kept],
    [`type="groupchat" from="${ROOM}/Боря"`, delay(ROOM, future) + delay(ROOM, kept), kept],
  ];
  for (const [attributes, delays, expected] of cases) {
    session().reset();
    session().setOnline(`${ME}/desk`);
    arrive(`${attributes} id="m1"`, `<body>Привет</body>${delays}`);
    const shown = () => [...messages(), ...messages(ROOM)];
    await vi.waitFor(() => expect(shown()).toHaveLength(1));
    const [message] = shown();
    const offMs = (message?.ts ?? 0) - (expected ? Date.parse(expected) : Date.now());
    expect(Math.abs(offMs), delays).toBeLessThan(2_000);
  }
});

it('leaves to the archive what a room has said on a line that is given up', async () => {
  arrive(`type="groupchat" from="${ROOM}/Боря" id="m1"`, SEALED);
  nextConnection();
  opening.get('m1')?.('поздно');
  await messagesTakenIn();
  expect(messages(ROOM)).toEqual([]);
});

it('lets one line stand for what a room said before the user was in it', async () => {
  omemoManager.getDecryptLock = () => 'not_sealed';
  omemoManager.getDeviceId = () => 1;
  const say = async (id: string, agoMs?: number) => {
    const stamp = agoMs && new Date(Date.now() - agoMs).toISOString();
    const delay = stamp ? `<delay xmlns="urn:xmpp:delay" from="${ROOM}" stamp="${stamp}"/>` : '';
    arrive(`type="groupchat" from="${ROOM}/Боря" id="${id}"`, SEALED + delay);
    await vi.waitFor(() => expect(opening.has(id)).toBe(true));
    opening.get(id)?.(null);
    await messagesTakenIn();
  };
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session().setMucJoined(ROOM, true);
  for (const [id, agoMs] of [
    ['a', 90_000],
    ['b', 60_000],
    ['c', 5_000],
  ] as const)
    await say(id, agoMs);
  expect(messages(ROOM)).toMatchObject([{ id: 'c', lock: 'earlier' }]);
  expect(contact(ROOM)?.unread ?? 0).toBe(0);
  await say('d');
  expect(messages(ROOM)).toMatchObject([{ id: 'c' }, { id: 'd', lock: 'not_sealed' }]);
});

it('lets no person pass for a room', async () => {
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  arrive(`type="groupchat" from="${PEER}/phone" id="m1"`, '<body>Я комната</body>');
  await messagesTakenIn();
  expect(contact(PEER)?.kind).toBeUndefined();
  expect(messages()).toEqual([]);
});

it('forgets that somebody writes, and takes no deletion that anyone could send', async () => {
  session().setContacts([{ jid: PEER, name: 'Боря' }]);
  vi.useFakeTimers();
  const state = (name: string) =>
    arrive(
      `type="chat" from="${PEER}/phone"`,
      `<${name} xmlns="http://jabber.org/protocol/chatstates"/>`,
    );
  state('composing');
  vi.advanceTimersByTime(6000);
  state('composing');
  vi.advanceTimersByTime(6000);
  expect(contact(PEER)?.chatState).toBe('composing');
  vi.advanceTimersByTime(4000);
  expect(contact(PEER)?.chatState).toBe('paused');
  vi.advanceTimersByTime(60_000);
  expect(contact(PEER)?.chatState).toBeUndefined();

  session().setResourceOnline(`${PEER}/phone`, true);
  state('composing');
  session().setResourceOnline(`${PEER}/phone`, false);
  expect(contact(PEER)?.chatState).toBeUndefined();
  vi.useRealTimers();

  session().addMessage({ id: 'm1', from: PEER, to: ME, body: 'Привет', ts: 1, mine: false });
  const retract = '<retract xmlns="urn:xmpp:message-retract:1" id="m1"/><body>удалено</body>';
  arrive(`type="chat" from="${PEER}/phone" id="r1"`, retract);
  await messagesTakenIn();
  expect(messages()).toMatchObject([{ body: 'Привет' }]);
});

it('dates nothing back once everything is here that the server has kept', async () => {
  await noteCatchUpEnd(true);
  const stamp = new Date(Date.now() - 3_600_000).toISOString();
  const delay = `<delay xmlns="urn:xmpp:delay" from="household.test" stamp="${stamp}"/>`;
  arrive(`type="chat" from="${PEER}/phone" id="m1"`, `<body>Я же писала</body>${delay}`);
  await messagesTakenIn();
  expect(Date.now() - (messages()[0]?.ts ?? 0)).toBeLessThan(60_000);
});
