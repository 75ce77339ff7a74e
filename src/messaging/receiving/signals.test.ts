import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useChatPrefs } from '../../chats/chat-prefs';
import { forgotten } from '../../chats/forgotten';
import { parseXml, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageLock } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { nextConnection } from '../../session/guard';
import { getXmpp, setXmpp, type XmppClient } from '../../session/runtime';
import { connectPeer, householdAccounts } from '../../session/testing';
import { sealedControls } from '../../signals/sealing';
import { markMucSendReady, noteEntering } from '../rooms/standing';
import { createTypingController, sendChatState } from '../sending/chat-states';
import { correctMessage, moderateMessage, retractMessage } from '../sending/message-actions';
import { parseReactions, toggleReaction } from '../sending/reactions';
import { applyAuthenticatedCorrection, applyAuthenticatedRetraction } from './authentic-actions';
import {
  applyPendingDisplayedSync,
  fetchDisplayedSync,
  handleDisplayedSyncEvent,
  publishDisplayedSync,
} from './displayed-sync';
import { tellRead } from './read-here';
import {
  handleReceiptsMarkers,
  markChatDisplayed,
  repeatMarker,
  repeatReceipts,
  sendReceipt,
} from './receipts';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

const session = () => useSession.getState();
const sealed = xml('encrypted', { xmlns: 'eu.siacs.conversations.axolotl' });

/** Whether what is sent reaches the server before the line breaks. */
const line = { takes: true };

/** The line: what goes out is kept, and the server answers what the test says. */
function connect(answer: (iq: XmlElement) => XmlElement | Error = () => xml('iq')) {
  const sent: XmlElement[] = [];
  const client = {
    send: async (element: XmlElement) => void sent.push(element),
    isTaken: async () => line.takes,
    iqCaller: {
      async request(iq: XmlElement) {
        sent.push(iq);
        const reply = answer(iq);
        if (reply instanceof Error) throw reply;
        return reply;
      },
    },
  };
  setXmpp(client as unknown as XmppClient);
  return sent;
}

function encryptWith(parts: Partial<typeof omemoManager>): void {
  Object.assign(omemoManager, parts);
}

function stanza(attributes: string, content: string): XmlElement {
  const element = parseXml(`<message ${attributes}>${content}</message>`);
  if (!element) throw new Error('test stanza is not XML');
  return element;
}

function message(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PEER, to: ME, body: `text ${id}`, ts: Number(id), mine: false, ...fields };
}

const find = (id: string, peer = PEER) => session().findMessage(peer, id);
const unread = () => session().contacts.find((contact) => contact.jid === PEER)?.unread;

beforeEach(() => {
  localStorage.clear();
  nextConnection();
  session().reset();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
  session().setOnline(`${ME}/desk`);
  encryptWith({ canEncrypt: () => true, encryptMessage: async () => [sealed] });
});

afterEach(() => {
  line.takes = true;
  setXmpp(null);
  vi.useRealTimers();
});

it('lets only the proven author change a message', () => {
  session().addMessage(message('1'));
  session().addMessage(message('2', { mine: true, from: ME, to: PEER }));
  const room = { from: ROOM, to: ROOM, mucNick: 'Боря' };
  session().addMessage(message('3', room));
  const action = (authenticatedSender?: string, encrypted = true) =>
    message('9', { body: 'новый', authenticatedSender, encrypted });

  expect(applyAuthenticatedCorrection(PEER, '1', action(PEER))).toBe(true);
  expect(applyAuthenticatedCorrection(PEER, '2', action(ME))).toBe(true);
  const refused = [
    [PEER, '1', action(ME)],
    [PEER, '2', action(PEER)],
    [PEER, '1', action(undefined)],
    [PEER, '1', action(PEER, false)],
    [ROOM, '3', action(PEER)],
    [PEER, 'unknown', action(PEER)],
  ] as const;
  for (const [peer, id, attempt] of refused) {
    expect(applyAuthenticatedRetraction(peer, id, attempt)).toBe(false);
  }

  expect(applyAuthenticatedRetraction(PEER, '1', action(PEER))).toBe(true);
  expect(applyAuthenticatedCorrection(PEER, '1', action(PEER))).toBe(false);
  expect(find('1')).toMatchObject({ retracted: true, edited: true });
});

it('leaves nothing of an edit that opened only later', () => {
  session().addMessage(message('1'));
  session().addMessage(message('2', { omemoError: true, body: '🔒' }));
  const edit = message('2', { body: 'новый', authenticatedSender: PEER, encrypted: true });
  applyAuthenticatedCorrection(PEER, '1', edit);
  expect([find('1')?.body, find('2')]).toEqual(['новый', undefined]);
  // Anybody may give theirs the id of a message that somebody else has written in a room.
  expect(forgotten().has(ROOM, message('2', { from: ROOM, to: ROOM }))).toBe(false);
  expect(session().contacts[0]?.lastPreview).toBe('новый');
});

it('sends edits and deletions sealed, or not at all', async () => {
  const sent = connect();
  const texts: string[] = [];
  encryptWith({
    async encryptMessage(_peer, text) {
      texts.push(text);
      return [sealed];
    },
  });
  session().setMucMembers(ROOM, []);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session().setMucJoined(ROOM, true);
  markMucSendReady(ROOM);
  const own = { mine: true, from: ME, to: ROOM };
  session().addMessage(message('1', { ...own, stanzaIds: [{ by: ROOM, id: 'room-1' }] }));
  await expect(retractMessage(ROOM, '1')).rejects.toThrow('устройства участников');
  session().setMucMembers(ROOM, [{ jid: PEER }]);
  await correctMessage(ROOM, '1', ' тайна ');
  expect(find('1', ROOM)).toMatchObject({ body: 'тайна', edited: true });
  await retractMessage(ROOM, '1');
  expect(find('1', ROOM)).toBeUndefined();
  expect(texts[1]).toContain('"targetId":"room-1"');
  expect(sent.map(({ attrs }) => attrs.type)).toEqual(['groupchat', 'groupchat']);
  expect(sent.join()).not.toContain('тайна');

  session().addMessage(message('2', { ...own, to: PEER }));
  await expect(correctMessage(PEER, '2', 'a\u0001b')).rejects.toThrow('служебные символы');
  encryptWith({ encryptMessage: async () => null });
  await expect(correctMessage(PEER, '2', 'x')).rejects.toThrow('Не удалось зашифровать правку');
  encryptWith({
    async encryptMessage() {
      nextConnection();
      return [sealed];
    },
  });
  await expect(retractMessage(PEER, '2')).rejects.toThrow('Не удалось защитить удаление');
  expect(find('2')?.body).toBe('text 2');
  await expect(moderateMessage(ROOM, '2')).rejects.toThrow('stanza-id группы');
  expect(sent).toHaveLength(2);
});

it('deletes what the user has written in a room that refuses, and nothing of others', async () => {
  const refusal = new Error('feature-not-implemented');
  const sent = connect(() => refusal);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session().setMucJoined(ROOM, true);
  session().setMucMembers(ROOM, [{ jid: PEER }]);
  markMucSendReady(ROOM);
  const inRoom = { from: ROOM, to: ROOM, stanzaIds: [{ by: ROOM, id: 'room-1' }] };
  session().addMessage(message('1', { ...inRoom, mine: true }));
  session().addMessage(message('2', { ...inRoom, mucNick: 'Боря' }));
  await moderateMessage(ROOM, '1');
  await expect(moderateMessage(ROOM, '2')).rejects.toBe(refusal);
  expect([find('1', ROOM), find('2', ROOM)?.body]).toEqual([undefined, 'text 2']);
  expect(sent.map(({ name }) => name)).toEqual(['iq', 'message', 'iq']);
});

it('sends nothing to a room before the account has entered it, and says so', async () => {
  const sent = connect();
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  noteEntering([ROOM]);
  const stanzaIds = [{ by: ROOM, id: 'room-1' }];
  session().addMessage(message('1', { mine: true, from: ME, to: ROOM, stanzaIds }));
  const attempts = [
    correctMessage(ROOM, '1', 'новый'),
    toggleReaction(ROOM, '1', '👍'),
    moderateMessage(ROOM, '1'),
  ];
  for (const attempt of attempts) await expect(attempt).rejects.toThrow('Чат ещё не готов');
  expect(find('1', ROOM)).toMatchObject({ body: 'text 1' });
  expect(session().getMyReactions(ROOM, '1')).toEqual([]);
  expect(sent).toEqual([]);
});

it('changes nothing here when the line broke before the server had the change', async () => {
  connect();
  session().addMessage(message('1', { mine: true, from: ME, to: PEER }));
  line.takes = false;
  await expect(correctMessage(PEER, '1', 'новый')).rejects.toThrow('прервалась');
  await expect(retractMessage(PEER, '1')).rejects.toThrow('прервалась');
  expect(find('1')).toMatchObject({ body: 'text 1' });
  line.takes = true;
  await retractMessage(PEER, '1');
  expect(find('1')).toBeUndefined();
});

it('takes receipts and markers for the chat they come from', () => {
  for (const id of ['1', '2']) {
    session().addMessage(message(id, { mine: true, from: ME, to: PEER, receipt: 'sent' }));
  }
  const context = { meBare: ME };
  const marker = '<displayed xmlns="urn:xmpp:chat-markers:0" id="2"/>';
  const receipt = '<received xmlns="urn:xmpp:receipts" id="1"/>';
  expect(handleReceiptsMarkers(stanza('from="mallory@x.test"', marker), context)).toBe(true);
  expect(handleReceiptsMarkers(stanza(`from="${PEER}/phone"`, receipt), context)).toBe(true);
  expect([find('1')?.receipt, find('2')?.receipt]).toEqual(['delivered', 'sent']);
  const withBody = stanza(`from="${PEER}/phone"`, `${marker}<body>и текст</body>`);
  expect(handleReceiptsMarkers(withBody, context)).toBe(false);
  expect([find('1')?.receipt, find('2')?.receipt]).toEqual(['displayed', 'displayed']);
  expect(useChatPrefs.getState().get(PEER).peerReadUpToTs).toBe(2);
});

it('counts as read what another own device has read, and nothing later', () => {
  for (const id of ['1', '2', '3']) {
    session().addMessage(message(id));
    session().incrementUnread(PEER);
  }
  const marker = (id: string) =>
    stanza(
      `from="${ME}/phone" to="${PEER}"`,
      `<displayed xmlns="urn:xmpp:chat-markers:0" id="${id}"/>`,
    );
  handleReceiptsMarkers(marker('2'), { meBare: ME, carbonSent: true });
  expect(unread()).toBe(1);
  handleReceiptsMarkers(marker('4'), { meBare: ME, carbonSent: true });
  expect(unread()).toBe(1);
  session().addMessage(message('4'));
  applyPendingDisplayedSync();
  expect(unread()).toBe(0);

  session().setMucOccupant(ROOM, 'Аня', true, ME);
  session().addMessage(message('5', { from: ROOM, to: ROOM, mucNick: 'Боря' }));
  session().incrementUnread(ROOM);
  const inRoom = '<displayed xmlns="urn:xmpp:chat-markers:0" id="5"/>';
  for (const [nick, left] of [
    ['аня', 1],
    ['Аня', 0],
  ] as const) {
    handleReceiptsMarkers(stanza(`type="groupchat" from="${ROOM}/${nick}"`, inRoom), {
      meBare: ME,
    });
    expect(session().totalUnread()).toBe(left);
  }
  expect(find('5', ROOM)?.readBy).toEqual(['аня', 'Аня']);
});

it('believes only the own account about what was read', () => {
  session().addMessage(message('1'));
  session().incrementUnread(PEER);
  const event = (from: string) =>
    stanza(
      `from="${from}"`,
      '<event xmlns="http://jabber.org/protocol/pubsub#event">' +
        `<items node="urn:xmpp:mds:displayed:0"><item id="${PEER}">` +
        '<displayed xmlns="urn:xmpp:mds:displayed:0"><stanza-id xmlns="urn:xmpp:sid:0" id="1"/>' +
        '</displayed></item></items></event>',
    );
  expect(handleDisplayedSyncEvent(event('mallory@x.test'))).toBe(true);
  expect(unread()).toBe(1);
  expect(handleDisplayedSyncEvent(event(ME))).toBe(true);
  expect(unread()).toBe(0);
});

it('publishes a read mark once, on an old server without options', async () => {
  const refused = new Error('conflict');
  const sent = connect((iq) => (iq.toString().includes('publish-options') ? refused : xml('iq')));
  await publishDisplayedSync(PEER, 'a1');
  await publishDisplayedSync(PEER, 'a1');
  expect(sent).toHaveLength(4);
  await publishDisplayedSync(PEER, 'a2');
  expect(sent).toHaveLength(6);
  expect(sent.at(-1)?.toString()).toContain(`by="${ME}"`);

  useSession.setState({ jid: null });
  session().setOnline(`${ME}/desk`);
  await publishDisplayedSync(PEER, 'a2');
  expect(sent).toHaveLength(10);
});

it('marks a chat once, and again when the marker got lost', async () => {
  const sent = connect();
  markChatDisplayed(PEER, ['1', '2']);
  markChatDisplayed(PEER, ['2']);
  markChatDisplayed(ROOM, ['3'], { group: true });
  expect(sent.map(({ attrs }) => attrs.type)).toEqual(['chat', 'groupchat']);
  setXmpp(null);
  markChatDisplayed(PEER, ['4']);
  const again = connect();
  await vi.waitFor(() => {
    markChatDisplayed(PEER, ['4']);
    expect(again).toHaveLength(1);
  });
});

it.each<[MessageLock, ageDays: number, marked: string]>([
  ['new_device', 1, 'opened'],
  ['no_keys', 1, 'opened'],
  ['new_device', 8, 'last'],
  ['not_sealed', 1, 'last'],
])('calls nothing read that may still open: %s, %i days old', async (lock, ageDays, marked) => {
  const sent = connect();
  const ts = Date.now() - ageDays * 24 * 60 * 60_000;
  session().addMessage(message('opened', { ts: ts - 1 }));
  session().addMessage(message('locked', { ts, lock, omemoError: true }));
  session().addMessage(message('last', { ts: ts + 1 }));
  // Only this device knows the line.
  session().addMessage(message('call', { ts: ts + 2, callEvent: 'missed' }));
  await tellRead(PEER);
  expect(sent.map((mark) => mark.getChild('displayed')?.attrs.id)).toEqual([marked]);
});

it.each([
  ['is covered', { KeepAlive: { appCovered: () => ({ covered: true }) } }, 0],
  ["can't say whether it is covered", { KeepAlive: {} }, 0],
  ['is looked at', { KeepAlive: { appCovered: () => ({ covered: false }) } }, 1],
  ['knows nothing of covers', {}, 1],
])('tells of reading only where somebody may see it: the phone %s', async (_, plugins, marks) => {
  const sent = connect();
  session().addMessage(message('hello'));
  const phone = startPhone(plugins);
  await tellRead(PEER);
  phone.stop();
  expect(sent).toHaveLength(marks);
});

it('confirms a message once more when the line broke before the server had the receipt', async () => {
  const sent = connect();
  line.takes = false;
  await sendReceipt(PEER, '1');
  line.takes = true;
  await sendReceipt(PEER, '2');
  repeatReceipts();
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent.map((receipt) => receipt.getChild('received')?.attrs.id)).toEqual(['1', '2', '1']);
  await new Promise((resolve) => setTimeout(resolve));
  repeatReceipts();
  expect(sent).toHaveLength(3);
});

it('tells what was read without a line, people at once and a room when it can hear it', async () => {
  markChatDisplayed(PEER, ['1']);
  markChatDisplayed(PEER, ['2']);
  markChatDisplayed(ROOM, ['3'], { group: true });
  await new Promise((resolve) => setTimeout(resolve));
  const sent = connect();
  const told = () => sent.map((mark) => mark.getChild('displayed')?.attrs.id);
  repeatReceipts();
  await vi.waitFor(() => expect(told()).toEqual(['2']));
  repeatMarker(ROOM);
  await vi.waitFor(() => expect(told()).toEqual(['2', '3']));
  await new Promise((resolve) => setTimeout(resolve));
  repeatReceipts();
  repeatMarker(ROOM);
  expect(sent).toHaveLength(2);
});

it('tells the peer when the user types, pauses and leaves', () => {
  vi.useFakeTimers();
  const sent = connect();
  const typing = createTypingController(PEER);
  typing.onBlur();
  typing.onInput();
  vi.advanceTimersByTime(2000);
  typing.onInput();
  vi.advanceTimersByTime(3000);
  typing.onSend();
  void sendChatState(PEER, 'active');
  void sendChatState(PEER, 'paused');
  typing.onInput();
  typing.dispose();
  vi.advanceTimersByTime(5000);
  const states = sent.map((element) => element.getChildElements()[0]?.name);
  expect(states).toEqual(['composing', 'paused', 'active', 'composing', 'inactive']);
});

it('sends the whole reaction set sealed, and takes back only what failed', async () => {
  const sent = connect();
  session().addMessage(message('1'));
  const payloads: XmlElement[] = [];
  const seals: ((error?: Error) => void)[] = [];
  vi.spyOn(sealedControls, 'sealControl').mockImplementation((_kind, _to, _type, child) => {
    payloads.push(child);
    return new Promise((resolve, reject) => {
      seals.push((error) => (error ? reject(error) : resolve([sealed])));
    });
  });
  const first = toggleReaction(PEER, '1', '👍');
  const second = toggleReaction(PEER, '1', '🔥');
  expect(session().getMyReactions(PEER, '1')).toEqual(['👍', '🔥']);
  seals[0]?.(new Error('нет сеанса'));
  seals[1]?.();
  await expect(first).rejects.toThrow('нет сеанса');
  await second;
  expect(session().getMyReactions(PEER, '1')).toEqual(['🔥']);
  expect(sent.join()).not.toContain('🔥');

  const [, payload] = payloads;
  expect(payload && parseReactions(xml('message', { from: `${ME}/desk` }, payload))).toEqual({
    toMessageId: '1',
    from: ME,
    emojis: ['👍', '🔥'],
  });
  setXmpp(null);
  expect(getXmpp()).toBeNull();
  await expect(toggleReaction(PEER, '1', '👍')).rejects.toThrow('Нет связи с сервером');
});

it('takes no words for a reaction', () => {
  const pictures = ['❤️', '❤', '❤️‍🔥', '👍🏽', '🇷🇺', '5️⃣', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '👨‍👩‍👧‍👦'];
  const words = [
    'Переведи 5000',
    '2200123412341234',
    '5',
    '🇩🇪🇳🇬🇮',
    '👍👍',
    '👍ну',
    '👍'.repeat(99),
    '\u200d',
  ];
  const { emojis } = parse([...words, ...pictures, ...words]) ?? {};
  expect(emojis).toEqual(pictures);
  const many = Array.from({ length: 5000 }, (_, at) => String.fromCodePoint(0x1f300 + at));
  expect(parse(many)?.emojis.length).toBeLessThan(50);

  function parse(texts: string[]) {
    const reactions = texts.map((text) => xml('reaction', null, text));
    const element = xml('reactions', { xmlns: 'urn:xmpp:reactions:0', id: '1' }, reactions);
    return parseReactions(xml('message', { from: PEER }, element));
  }
});

it('finds on the server what another own device has read', async () => {
  const { mama, papa } = await householdAccounts();
  const client = await connectPeer(mama);
  setXmpp(client);
  session().reset();
  session().setOnline(`${mama.jid}/phone`);
  await publishDisplayedSync(papa.jid, 'archive-1');
  await publishDisplayedSync(papa.jid, 'archive-2');

  session().reset();
  session().setOnline(`${mama.jid}/phone`);
  const stanzaIds = [{ by: mama.jid, id: 'archive-2' }];
  session().addMessage(message('1', { from: papa.jid, to: mama.jid, stanzaIds }));
  session().incrementUnread(papa.jid);
  await fetchDisplayedSync();
  expect(session().totalUnread()).toBe(0);
  await client.stop();
});
