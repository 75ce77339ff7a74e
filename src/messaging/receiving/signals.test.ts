import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { useChatPrefs } from '../../chats/chat-prefs';
import { parseXml, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageLock } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { nextConnection } from '../../session/guard';
import { setXmpp, type XmppClient } from '../../session/runtime';
import { connectPeer, householdAccounts } from '../../session/testing';
import { createTypingController, sendChatState } from '../sending/chat-states';
import {
  applyPendingDisplayedSync,
  fetchDisplayedSync,
  handleDisplayedSyncEvent,
  publishDisplayedSync,
} from './displayed-sync';
import { repeatReads, tellRead } from './read-here';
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
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  encryptWith({ canEncrypt: () => true, encryptMessage: async () => [sealed] });
});

afterEach(() => {
  line.takes = true;
  setXmpp(null);
  vi.useRealTimers();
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
  // An older mark that comes late takes nothing back.
  handleReceiptsMarkers(marker('2'), { meBare: ME, carbonSent: true });
  session().addMessage(message('4'));
  applyPendingDisplayedSync();
  expect(unread()).toBe(0);

  session().setMucOccupant(ROOM, 'Аня', true, ME);
  session().addMessage(message('5', { from: ROOM, to: ROOM, mucNick: 'Боря' }));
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
  expect(find('5', ROOM)?.readBy).toEqual(['кто-то (аня)', ME]);
});

it('believes only the own account about what was read', () => {
  session().addMessage(message('1'));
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

it('never publishes a read mark that others could see', async () => {
  const sent = connect((iq) =>
    /max_items|owner/.test(iq.toString()) ? new Error('?') : xml('iq'),
  );
  await publishDisplayedSync(PEER, 'a1');
  expect(sent.at(-1)?.toString()).toContain('whitelist');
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
  session().markRead(PEER);
  await tellRead(PEER);
  expect(sent.map((mark) => mark.getChild('displayed')?.attrs.id)).toEqual([marked]);
});

it('tells the own other devices that a missed call was seen', async () => {
  const sent = connect();
  for (const id of ['1', '2']) {
    session().addMessage(message(id, id === '2' ? { callEvent: 'missed' } : {}));
  }
  session().markRead(PEER);
  await tellRead(PEER);
  // The other device has read nothing yet.
  useChatPrefs.setState({ byJid: {} });
  expect(unread()).toBe(2);
  for (const mark of sent) handleReceiptsMarkers(mark, { meBare: ME, carbonSent: true });
  expect(unread()).toBe(0);
});

it('tells them how far a chat was read, later if there was no line', async () => {
  for (const id of ['1', '2', '3']) {
    session().addMessage(message(id, { stanzaIds: [{ by: ME, id: `archive-${id}` }] }));
  }
  const told = async () => {
    const sent = connect();
    repeatReads();
    await new Promise((resolve) => setTimeout(resolve, 10));
    return sent.map((iq) => /archive-\d/.exec(String(iq))?.[0]);
  };
  session().markReadUpTo(PEER, '2');
  await tellRead(PEER, { isOnlyGlance: true });
  expect(await told()).toEqual(['archive-2']);
  expect(await told()).toEqual([]);
  setXmpp(null);
  session().markRead(PEER);
  await tellRead(PEER, { isOnlyGlance: true });
  expect(await told()).toEqual(['archive-3']);
});

it.each([
  ['is covered', { KeepAlive: { appCovered: () => ({ covered: true }) } }, 0],
  ["can't say whether it is covered", { KeepAlive: {} }, 0],
  ['is looked at', { KeepAlive: { appCovered: () => ({ covered: false }) } }, 1],
  ['knows nothing of covers', {}, 1],
])('tells of reading only where somebody may see it: the phone %s', async (_, plugins, marks) => {
  const sent = connect();
  session().addMessage(message('hello'));
  session().markRead(PEER);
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
  // The program ends, and the line is back at the next start.
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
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
  await fetchDisplayedSync();
  expect(session().totalUnread()).toBe(0);
  await client.stop();
});
