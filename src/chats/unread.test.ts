import { beforeEach, expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { useChatPrefs } from './chat-prefs';
import { conversationKey } from './conversation';
import { noteFirstLook } from './first-look';
import { useSession } from './store';
import type { ChatMessage } from './types';

const ME = bareJid('anna@household.test');
const PAPA = bareJid('papa@household.test');
const CHAT = conversationKey(ME, PAPA);

const session = () => useSession.getState();
const unread = () => session().contacts.find(({ jid }) => jid === PAPA)?.unread;

function message(id: string, ts: number, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PAPA, to: ME, body: id, ts, mine: false, ...fields };
}

/** Begins as the program does, with what is stored of the last run. */
function start(): void {
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
}

beforeEach(() => {
  localStorage.clear();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
  start();
});

function ordersOf<T>(things: readonly T[]): T[][] {
  if (things.length === 0) return [[]];
  return things.flatMap((thing) =>
    ordersOf(things.filter((other) => other !== thing)).map((others) => [thing, ...others]),
  );
}

it('counts the same in whatever order messages, deletions and read marks come, also twice', () => {
  const events = [
    () => session().addMessage(message('read', 10)),
    () => session().addMessage(message('new', 20)),
    () => session().addMessage(message('own', 25, { from: ME, to: PAPA, mine: true })),
    () => {
      session().addMessage(message('deleted', 30));
      session().markMessageRetracted(PAPA, 'deleted');
    },
    () => session().markReadUpTo(PAPA, 'read'),
    () => session().prependMessages(PAPA, [message('older', 5), message('new', 20)]),
  ];
  const orders = ordersOf(events);
  const counts = orders.map((order) => {
    useChatPrefs.setState({ byJid: {} });
    start();
    for (const happen of order) happen();
    // A mark whose message isn't there waits for it.
    for (const happen of order) happen();
    return unread();
  });
  expect(new Set(counts)).toEqual(new Set([1]));
});

it('goes by the message that was read, whatever time an archive knows of it', () => {
  session().addMessage(message('read', 10_250));
  session().markRead(PAPA);
  session().addMessage(message('new', 10_600));
  start();
  expect(unread()).toBe(1);
  // Archives stamp with whole seconds.
  session().prependMessages(PAPA, [message('read', 10_000), message('new', 10_001)]);
  expect(unread()).toBe(1);
  session().deleteMessageLocal(PAPA, 'new');
  expect(unread()).toBe(0);
});

it('believes the last run until the list reaches back to what was read', () => {
  const list = ['1', '2', '3', '4'].map((id, at) => message(id, at + 1));
  const show = (messages: ChatMessage[]) => useSession.setState({ messages: { [CHAT]: messages } });
  for (const one of list) session().addMessage(one);
  expect(unread()).toBe(4);
  start();
  useSession.setState({ pastSince: Number.POSITIVE_INFINITY });
  expect(unread()).toBe(4);
  show(list.slice(3));
  expect(unread()).toBe(4);
  // Two of them were deleted while this device was off.
  show([
    message('1', 1, { retracted: true }),
    message('2', 2, { retracted: true }),
    ...list.slice(2),
  ]);
  useSession.setState({ pastSince: 0 });
  expect(unread()).toBe(2);
});

it('counts nothing from before this device took part, and no lines that stand for that', () => {
  noteFirstLook(true);
  const now = Date.now();
  session().prependMessages(PAPA, [message('past', now - 60_000)]);
  session().addMessage(message('earlier', now + 10, { lock: 'earlier', omemoError: true }));
  expect(unread()).toBe(0);
  session().addMessage(message('new', now + 20));
  expect(unread()).toBe(1);
  expect(
    session()
      .unreadWith(PAPA)
      .map(({ id }) => id),
  ).toEqual(['new']);
});
