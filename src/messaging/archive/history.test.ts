import { beforeEach, expect, it, vi } from 'vitest';
import { androidMembers } from '../../bridge/android/members';
import { installSubstitutes } from '../../bridge/bridge';
import { startPhone } from '../../bridge/testing/phone';
import { createPhoneDisk } from '../../bridge/testing/phone-files';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { chatsPlan } from '../../chats/plan';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { recordCopies, recordsCopied } from '../../platform/record-copies';
import {
  deleteChatHistory,
  flushLocalHistoryNow,
  initLocalHistory,
  isLocalHistoryReady,
} from './history';
import { exportAllHistory, importHistory } from './history-transfer';
import { mergeChatLists } from './merge-chats';
import { advanceMamSyncPoint, readMamSyncPoint } from './sync-point';
import { installHistoryHost } from './testing/history-host';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const OTHER = bareJid('clara@household.test');
const CHAT = conversationKey(ME, PEER);

const session = () => useSession.getState();

function message(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PEER, to: ME, body: `text ${id}`, ts: Number(id), mine: false, ...fields };
}

let host: ReturnType<typeof installHistoryHost>;

async function logIn(account = ME): Promise<void> {
  session().setOnline(`${account}/desk`);
  await vi.waitFor(() => expect(isLocalHistoryReady()).toBe(true));
}

/** The disk and the store hold the same. */
async function expectStored(chat = CHAT): Promise<void> {
  await flushLocalHistoryNow();
  const shown = JSON.parse(JSON.stringify(session().messages[chat] ?? []));
  expect(host.chat(ME, chat)).toEqual(shown);
}

beforeEach(async () => {
  localStorage.clear();
  session().reset();
  await flushLocalHistoryNow();
  useChatPrefs.setState({ byJid: {}, account: null, parked: {} });
  host = installHistoryHost();
  chatsPlan.chatEmptied = [deleteChatHistory];
  initLocalHistory();
});

it('keeps the disk equal to what is shown, and writes nothing without a change', async () => {
  await logIn();
  const actions: (() => void)[] = [
    () => session().addMessage(message('1')),
    () => session().addMessage(message('3', { mine: true, from: ME, to: PEER, receipt: 'sent' })),
    () => session().prependMessages(PEER, [message('2'), message('1')]),
    () => session().updateReceipt('3', 'displayed', PEER),
    () => session().setMessageReactions(PEER, '1', ME, ['👍']),
    () => session().applyMessageCorrection(PEER, '2', 'new'),
    () => session().markMessageRetracted(PEER, '2'),
    () => session().deleteMessageLocal(PEER, '1'),
    () => session().clearChat(PEER),
    () => session().addMessage(message('4')),
  ];
  for (const act of actions) {
    act();
    await expectStored();
  }
  const { writes } = host;
  session().addMessage(message('4'));
  session().updateReceipt('3', 'delivered', PEER);
  session().markRead(PEER);
  await expectStored();
  expect(host.writes).toBe(writes);
});

it('writes a burst once, soon after it began', async () => {
  await logIn();
  for (let id = 1; id <= 10; id++) {
    session().addMessage(message(`${id}`));
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  expect(host.writes).toBe(0);
  await vi.waitFor(() => expect(host.chat(ME, CHAT)).toHaveLength(10), { timeout: 5000 });
  expect(host.writes).toBe(1);
});

it('brings the chats back and joins what has come meanwhile', async () => {
  await logIn();
  const opened = { encrypted: true, authenticatedSender: PEER };
  session().addMessage(message('1', { ...opened, stanzaIds: [{ by: ME, id: 'a1' }] }));
  session().addMessage(message('2', { mine: true, from: ME, to: PEER, receipt: 'displayed' }));
  session().addMessage(message('9', { from: OTHER }));
  session().reset();
  expect(isLocalHistoryReady()).toBe(false);

  session().setOnline(`${ME}/desk`);
  session().addMessage(message('3'));
  // It came once more, and its key was spent.
  session().addMessage(message('1', { omemoError: true, body: '🔒' }));
  await vi.waitFor(() => expect(isLocalHistoryReady()).toBe(true));
  const bodies = session().messages[CHAT]?.map(({ body }) => body);
  expect(bodies).toEqual(['text 1', 'text 2', 'text 3']);
  await expectStored();
  const contact = findContact(session().contacts, OTHER);
  expect(contact).toMatchObject({ name: 'clara', lastPreview: 'text 9', lastTs: 9 });
  expect(findContact(session().contacts, PEER)?.lastPreview).toBe('text 3');
});

it('deletes a chat that is not loaded yet, and for good', async () => {
  await logIn();
  session().addMessage(message('1'));
  await expectStored();
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().clearChat(PEER);
  await vi.waitFor(() => expect(isLocalHistoryReady()).toBe(true));
  expect(session().messages[CHAT]).toBeUndefined();
  expect(host.files.size).toBe(0);
});

it('keeps accounts apart, and a full disk loses nothing that is shown', async () => {
  await logIn();
  session().addMessage(message('1'));
  session().reset();
  await logIn(OTHER);
  expect(session().messages).toEqual({});
  expect(host.chat(ME, CHAT)).toHaveLength(1);
  session().reset();

  await logIn();
  host.isFull = true;
  session().addMessage(message('2'));
  await flushLocalHistoryNow();
  expect(host.chat(ME, CHAT)).toHaveLength(1);
  host.isFull = false;
  await expectStored();
});

it('deletes at once what the user deletes, and tries again whatever has failed', async () => {
  await logIn();
  for (const id of ['1', '2', '3']) session().addMessage(message(id));
  await expectStored();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  try {
    session().deleteMessageLocal(PEER, '1');
    await vi.advanceTimersByTimeAsync(0);
    expect(host.chat(ME, CHAT)).toHaveLength(2);

    host.isFull = true;
    session().addMessage(message('4'));
    await vi.advanceTimersByTimeAsync(1000);
    host.isFull = false;
    await vi.advanceTimersByTimeAsync(31_000);
    expect(host.chat(ME, CHAT)).toHaveLength(3);

    host.isHeld = true;
    session().clearChat(PEER);
    await vi.advanceTimersByTimeAsync(0);
    host.isHeld = false;
    expect(host.files.size).toBe(1);
    await vi.advanceTimersByTimeAsync(30_000);
    expect(host.files.size).toBe(0);
  } finally {
    vi.useRealTimers();
  }
});

it('leaves a chat alone while its file is held, and joins it with what came meanwhile', async () => {
  host = installHistoryHost({ isDesktop: true });
  const old = JSON.stringify([message('1')]);
  host.files.set(`${ME} ${CHAT}`, old);
  host.isHeld = true;
  await logIn();
  session().addMessage(message('2'));
  await flushLocalHistoryNow();
  expect(host.files.get(`${ME} ${CHAT}`)).toBe(old);

  host.isHeld = false;
  await expectStored();
  expect(host.chat(ME, CHAT).map(({ id }) => id)).toEqual(['1', '2']);
});

it('knows after a crash which texts still wait, and what the user had deleted or changed', async () => {
  await import('../sending/send');
  const own = { mine: true, from: ME, to: PEER, ts: Date.now(), receipt: 'sending' } as const;
  // The queue is written at once, the history a moment later.
  const stored = ['m1', 'm2', 'm3'].map((id) => message(id, own));
  host.files.set(`${ME} ${CHAT}`, JSON.stringify(stored));
  const changed = { id: 'm2', to: PEER, body: 'Ужин в восемь', ts: own.ts, attempts: 0, nextAt: 0 };
  localStorage.setItem(`orvanta.textOutbox.${ME}`, JSON.stringify([changed]));
  localStorage.setItem(`orvanta.forgotten.v1:${ME}`, JSON.stringify({ chats: {}, ids: ['m1'] }));
  await logIn();
  const states = () => session().messages[CHAT]?.map(({ body, receipt }) => [body, receipt]);
  const expected = [
    ['Ужин в восемь', 'sending'],
    ['text m3', 'failed'],
  ];
  await vi.waitFor(() => expect(states()).toEqual(expected));
  await expectStored();
});

it('hands all chats over, and takes those of another device in', async () => {
  await logIn();
  session().addMessage(message('1'));
  const { chats } = await exportAllHistory();
  expect(Object.keys(chats)).toEqual([CHAT]);
  const other = conversationKey(ME, OTHER);
  const incoming = {
    [CHAT]: [message('1'), message('2'), { broken: true }],
    [other]: [message('5', { from: OTHER })],
    [conversationKey(PEER, OTHER)]: [message('6')],
  };
  expect(await importHistory(incoming)).toEqual({ added: 2, replaced: 2 });
  expect(await importHistory(incoming)).toEqual({ added: 0, replaced: 0 });
  expect(findContact(session().contacts, OTHER)?.lastPreview).toBe('text 5');
  await expectStored(other);
  expect(host.files.size).toBe(2);
});

it('lets what was done to a message win over an older copy, whichever side knows it', async () => {
  await logIn();
  const opened = { encrypted: true, authenticatedSender: PEER };
  const lists = {
    here: [
      message('1', { retracted: true, body: '' }),
      message('2', { edited: true, body: 'eight' }),
      message('3', { reactions: {} }),
      message('4'),
      message('5'),
      message('6', { omemoError: true, body: '🔒' }),
      message('7', { omemoError: true, retracted: true, body: '' }),
    ],
    there: [
      message('1', opened),
      message('2'),
      message('3', { reactions: { '👍': [ME] } }),
      message('4', { edited: true, body: 'nine', reactions: { '👍': [ME] } }),
      message('5', { retracted: true, body: '' }),
      message('6', opened),
      message('7', opened),
      message('8'),
    ],
  };
  useSession.setState({ messages: { [CHAT]: lists.here } });
  session().addMessage(message('8'));
  session().deleteMessageLocal(PEER, '8');
  await importHistory({ [CHAT]: lists.there });
  const bodies = session().messages[CHAT]?.map(({ body }) => body);
  expect(bodies).toEqual(['', 'eight', 'text 3', 'nine', '', 'text 6', '']);
  const reactions = session().messages[CHAT]?.map((one) => Object.keys(one.reactions ?? {}).length);
  expect(reactions).toEqual([0, 0, 0, 1, 0, 0, 0]);
});

it('opens own messages to a room with a copy from where they were written', async () => {
  await logIn();
  const room = 'family@groups.household.test';
  const own = { from: ME, to: room, mine: true, mucNick: 'anna', encrypted: true };
  const sent = (id: string, inRoom: string, fields: Partial<ChatMessage> = {}) =>
    message(id, { ...own, stanzaIds: [{ by: room, id: inRoom }], ...fields });
  const locked = { omemoError: true, body: '🔒' };
  const chat = conversationKey(ME, room);
  session().addMessage(sent('1', 'a', locked));
  session().addMessage(sent('2', 'b', { ...locked, ts: 9 }));
  await importHistory({ [chat]: [sent('1', 'another'), sent('2', 'b')] });
  expect(session().messages[chat]?.map(({ body }) => body)).toEqual(['🔒', 'text 2']);
  expect(findContact(session().contacts, room)?.lastPreview).toContain('text 2');
});

it('says so when a chat can not be read, instead of leaving it out of a backup', async () => {
  host = installHistoryHost({ isDesktop: true });
  host.files.set(`${ME} ${CHAT}`, JSON.stringify([message('1')]));
  host.isHeld = true;
  await logIn();
  await expect(exportAllHistory()).rejects.toThrow('file held');
  host.isHeld = false;
  expect((await exportAllHistory()).chats[CHAT]).toHaveLength(1);
});

it('merges lists without losing what either knows', () => {
  const list = [message('1'), message('2')];
  expect(mergeChatLists(list, [message('2')])).toBe(list);
  const merged = mergeChatLists(list, [message('3'), message('0'), message('1')]);
  expect(merged.map(({ id }) => id)).toEqual(['0', '1', '2', '3']);
  const failed = [message('1', { omemoError: true, encrypted: true, body: '🔒' })];
  const forged = message('1', { encrypted: true, authenticatedSender: OTHER });
  expect(mergeChatLists(failed, [forged])).toBe(failed);
});

it('writes at once when nobody sees the application any more', async () => {
  await logIn();
  session().addMessage(message('1'));
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  hidden.mockRestore();
  await vi.waitFor(() => expect(host.chat(ME, CHAT)).toHaveLength(1), { timeout: 500 });
});

it('keeps the chats on a phone, and never lets the archive’s point be ahead of them', async () => {
  const disk = createPhoneDisk();
  const phone = startPhone({ Filesystem: disk.plugin });
  try {
    installSubstitutes(androidMembers());
    await logIn();
    for (const id of ['1', '2']) session().addMessage(message(id));
    await advanceMamSyncPoint({ lastId: 'two' });

    disk.fault = (method) => (/write|append/.test(method) ? 'half' : undefined);
    session().addMessage(message('3'));
    await advanceMamSyncPoint({ lastId: 'three' });
    expect(readMamSyncPoint()).toEqual({ lastId: 'two' });

    disk.fault = () => undefined;
    await advanceMamSyncPoint({ lastId: 'three' });
    expect(readMamSyncPoint()).toEqual({ lastId: 'three' });
    // A copy would be on the disk before the chats are.
    await recordsCopied();
    const copied = [...(await recordCopies.entries()).keys()];
    expect(copied.filter((key) => key.startsWith('ruredazidar-mam-sync:'))).toEqual([]);

    session().reset();
    await flushLocalHistoryNow();
    installSubstitutes(androidMembers());
    await logIn();
    expect(session().messages[CHAT]?.map(({ id }) => id)).toEqual(['1', '2', '3']);
  } finally {
    phone.stop();
  }
});
