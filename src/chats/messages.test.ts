import { beforeEach, expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { flushDelayedWrites } from '../platform/delayed-write';
import { useChatPrefs } from './chat-prefs';
import { compareMessages, conversationKey, messageDomId, peerIn } from './conversation';
import { guessMediaKind, mediaLinkOf } from './media-kind';
import { chatsPlan } from './plan';
import { FROM_REFUSED, previewOf } from './preview';
import { createReaderCache } from './readers';
import { useSession } from './store';
import type { ChatMessage } from './types';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

const session = () => useSession.getState();
const chat = (jid = PEER) => session().messages[conversationKey(ME, jid)] ?? [];
const preview = () => session().contacts.find((contact) => contact.jid === PEER)?.lastPreview;

function theirs(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PEER, to: ME, body: `text ${id}`, ts: 1000, mine: false, ...fields };
}

function ours(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { ...theirs(id, fields), from: ME, to: PEER, mine: true, ...fields };
}

function inRoom(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return theirs(id, { from: ROOM, to: ROOM, mucNick: 'Боря', ...fields });
}

beforeEach(() => {
  localStorage.clear();
  session().reset();
  useChatPrefs.setState({ byJid: {}, folders: [], account: null, parked: {} });
  session().setOnline(`${ME}/desk`);
});

it('keeps one copy of a message in the order of time, whatever roads it takes', () => {
  session().addMessage(theirs('2', { ts: 2000 }));
  session().addMessage(theirs('4', { ts: 4000 }));
  const stanzaIds = [{ by: ME, id: 'archive-2' }];
  expect(session().addMessage(theirs('2', { ts: 2500, stanzaIds, fromArchive: true }))).toBe(false);

  const page = ['1', '3', '4', '3'].map((id) => theirs(id, { ts: Number(id) * 1000 }));
  expect(session().prependMessages(PEER, page)).toBe(2);
  expect(chat().map(({ id }) => id)).toEqual(['1', '2', '3', '4']);
  expect(chat()[1]).toMatchObject({ ts: 2000, stanzaIds });

  const { messages } = session();
  expect(session().prependMessages(PEER, page)).toBe(0);
  session().updateReceipt('2', 'displayed');
  session().patchOwnMessage('unknown', { receipt: 'failed' });
  expect(session().messages).toBe(messages);

  const other = chat();
  session().addMessage(inRoom('1'));
  expect(chat()).toBe(other);
  expect(session().messages).not.toBe(messages);
});

it('keeps a long list in order when messages come in any order', () => {
  const ids = Array.from({ length: 300 }, (_, index) => String((index * 7919) % 300));
  for (const id of ids.slice(0, 150)) session().addMessage(theirs(id, { ts: Number(id) >> 2 }));
  session().prependMessages(
    PEER,
    ids.slice(100).map((id) => theirs(id, { ts: Number(id) >> 2 })),
  );
  expect(chat()).toHaveLength(300);
  expect(chat()).toEqual(chat().toSorted(compareMessages));
});

it('opens a failed message with its author’s copy only', () => {
  const failed = { omemoError: true, body: '🔒' };
  session().addMessage(theirs('1', failed));
  const copy = theirs('1', { encrypted: true, body: 'чужой текст' });
  session().addMessage({ ...copy, authenticatedSender: 'mallory@household.test' });
  session().addMessage(copy);
  expect(chat()[0]).toMatchObject(failed);

  // Also from a device that the user has refused, and then it says so.
  const proven = { body: 'свой текст', authenticatedSender: PEER, isFromRefused: true };
  session().addMessage({ ...copy, ...proven });
  expect(chat()[0]).toMatchObject(proven);
  expect(chat()[0]?.omemoError).toBeUndefined();
  expect(preview()).toBe(FROM_REFUSED);
});

it('opens a failed room message with the copy that the room knows by the same id', () => {
  const stanzaIds = [{ by: ROOM, id: 'room-1' }];
  session().addMessage(inRoom('1', { omemoError: true, body: '🔒', stanzaIds }));
  const copy = inRoom('1', { encrypted: true, authenticatedSender: PEER, body: 'чужой текст' });
  session().addMessage(copy);
  session().addMessage({ ...copy, stanzaIds: [{ by: ROOM, id: 'room-2' }] });
  expect(chat(ROOM)[0]?.omemoError).toBe(true);
  session().addMessage({ ...copy, body: 'свой текст', stanzaIds });
  expect(chat(ROOM)[0]).toMatchObject({ body: 'свой текст', authenticatedSender: PEER });
});

it('raises receipts of what was seen and lowers none', () => {
  session().addMessage(ours('1', { ts: 1, receipt: 'sent' }));
  session().addMessage(ours('2', { ts: 2, receipt: 'failed' }));
  session().addMessage(ours('3', { ts: 3, receipt: 'sending', originId: 'o3' }));
  session().addMessage(ours('4', { ts: 4, receipt: 'delivered' }));
  session().addMessage(ours('5', { ts: 5, receipt: 'sent' }));
  const receipts = () => chat().map(({ receipt }) => receipt);

  session().updateReceipt('4', 'displayed', ROOM);
  expect(receipts()).toEqual(['sent', 'failed', 'sending', 'delivered', 'sent']);
  session().updateReceipt('4', 'displayed', PEER);
  expect(receipts()).toEqual(['displayed', 'failed', 'sending', 'displayed', 'sent']);
  session().updateReceipt('4', 'delivered', PEER);
  session().updateReceipt('o3', 'delivered', PEER);
  expect(receipts()).toEqual(['displayed', 'failed', 'delivered', 'displayed', 'sent']);
  session().patchOwnMessage('5', { receipt: 'failed', sendError: 'нет связи' });
  session().updateReceipt('5', 'displayed');
  expect(receipts()).toEqual(['displayed', 'failed', 'displayed', 'displayed', 'displayed']);
});

it('finds messages that were written past its actions', () => {
  session().addMessage(ours('1', { receipt: 'sent' }));
  const list = [ours('7', { ts: 7, receipt: 'sent' }), ours('8', { ts: 8, receipt: 'sent' })];
  useSession.setState({ messages: { [conversationKey(ME, PEER)]: list } });
  expect(session().findOwnMessage('1')).toBeUndefined();
  session().updateReceipt('8', 'displayed');
  expect(chat().map(({ receipt }) => receipt)).toEqual(['displayed', 'displayed']);

  const [first] = chat();
  if (!first) throw new Error('no message');
  expect(session().replaceMessage(PEER, first, { ...first, body: 'new' })).toBe(true);
  expect(session().replaceMessage(PEER, first, first)).toBe(false);
  expect(session().findMessage(PEER, '7')?.body).toBe('new');
});

it('remembers who read a room message before it was loaded, also after a restart', () => {
  session().addMessageReader(ROOM, 'archive-1', 'Боря');
  session().addMessage(inRoom('1', { stanzaIds: [{ by: ROOM, id: 'archive-1' }] }));
  session().addMessageReader(ROOM, '1', 'Клара');
  expect(chat(ROOM)[0]?.readBy).toEqual(['Боря', 'Клара']);

  const cache = createReaderCache();
  cache.remember(ROOM, ['2'], 'Боря');
  flushDelayedWrites();
  expect(createReaderCache().readers(ROOM.toUpperCase(), ['2', '2'])).toEqual(['Боря']);
  cache.forgetRoom(ROOM);
  expect(cache.readers(ROOM, ['2'])).toEqual([]);
});

it('knows whose chat it is, whatever stands in the address', () => {
  for (const peer of [PEER, ME, 'a|b@household.test', 'я|b@household.test']) {
    expect(peerIn(conversationKey(ME, peer), ME)).toBe(peer);
  }
});

it('lets readers fill neither the storage nor a message', () => {
  session().addMessage(inRoom('1'));
  const long = 'x'.repeat(1000);
  for (let at = 0; at < 3000; at++) {
    session().addMessageReader(ROOM, '1', `${long}${at}`);
    session().addMessageReader(ROOM, `${long}${at}`, long);
  }
  session().addMessageReader(ROOM, 'newest', 'Боря');
  flushDelayedWrites();
  expect(localStorage.getItem('ruredazidar-readby')?.length).toBeLessThan(1_500_000);
  expect(chat(ROOM)[0]?.readBy?.length).toBeLessThan(1000);
  expect(createReaderCache().readers(ROOM, ['newest'])).toEqual(['Боря']);
});

it('replaces the whole reaction set of one person', () => {
  session().addMessage(theirs('1'));
  session().setMessageReactions(PEER, '1', PEER, ['👍', '__proto__', '👍', '']);
  session().setMessageReactions(PEER, '1', `${ME}/desk`, ['👍', '🪐']);
  expect(session().getMyReactions(PEER, '1')).toEqual(['👍', '🪐']);
  session().setMessageReactions(PEER, '1', PEER, []);
  expect(chat()[0]?.reactions).toEqual({ '👍': [ME], '🪐': [ME] });
});

it('shows the message before a deleted one in the chat list', () => {
  session().addMessage(theirs('1', { ts: 1 }));
  session().addMessage(ours('2', { ts: 2, body: 'https://household.test/cat.jpg' }));
  session().applyMessageCorrection(PEER, '2', 'кот');
  expect(preview()).toBe('Вы: кот');
  session().markMessageRetracted(PEER, '2');
  expect(preview()).toBe('🗑 Сообщение удалено');
  session().deleteMessageLocal(PEER, '2');
  expect(session().contacts[0]).toMatchObject({ lastPreview: 'text 1', lastTs: 1 });
  session().deleteMessageLocal(PEER, '1');
  expect(preview()).toBe('');
  session().clearChat(PEER);
  expect(session().messages).toEqual({});
});

it('lets a file go with the last message that shows it, also when that becomes a text', () => {
  const gone: string[] = [];
  chatsPlan.fileDeleted = [(_chat, link) => void gone.push(link)];
  const photo = (name: string) => {
    const link = `aesgcm://share.household.test/${name}`;
    return { body: link, mediaUrl: link, mediaKind: 'image' } as const;
  };
  session().addMessage(ours('1', photo('summer')));
  // Whoever was sent a photo can name it too.
  session().addMessage(theirs('2', photo('summer')));
  session().addMessage(ours('3', photo('winter')));
  session().markMessageRetracted(PEER, '2');
  expect(gone).toEqual([]);
  session().applyMessageCorrection(PEER, '3', 'Без фото');
  session().deleteMessageLocal(PEER, '1');
  expect(gone).toEqual([photo('winter').body, photo('summer').body]);
});

it('stores no service record as a message', () => {
  const control = {
    v: 1,
    kind: 'geo',
    sender: PEER,
    senderRoute: `${PEER}/phone`,
    recipient: ME,
    to: ME,
    type: 'chat',
    issuedAt: 1,
    nonce: '0'.repeat(32),
    child: { name: 'geo-ask', attrs: { xmlns: 'urn:orvanta:geo:0' }, children: ['x'] },
  };
  const recoveryId = 'omrep-00000000-0000-4000-8000-000000000000';
  const cases: [Partial<ChatMessage>, boolean][] = [
    [{ body: 'urn:orvanta:message-action:1\n{}' }, false],
    [{ body: 'urn:orvanta:message-action:1 {}' }, true],
    [{ body: JSON.stringify(control) }, false],
    [{ body: JSON.stringify({ ...control, extra: 1 }) }, true],
    [{ body: JSON.stringify({ ...control, kind: 'of a newer client' }) }, false],
    [{ body: '{"a":1}' }, true],
    [{ id: recoveryId, body: '🔒', omemoError: true }, false],
    [{ id: recoveryId, body: 'текст', encrypted: true }, true],
  ];
  for (const [index, [fields, isStored]] of cases.entries()) {
    expect(session().addMessage(theirs(`m${index}`, fields)), fields.body).toBe(isStored);
  }
});

it('guesses what a link shows', () => {
  const cases: [Parameters<typeof guessMediaKind>, string][] = [
    [['aesgcm://share.household.test/a/B.JPG#00ff'], 'image'],
    [['aesgcm://share.household.test/a/b.bin#00ff'], 'file'],
    [['https://household.test/b.bin'], 'text'],
    [['https://household.test/a.mp3?x=1'], 'audio'],
    [['https://household.test/voice-1.webm'], 'audio'],
    [['https://household.test/1.webm'], 'video'],
    [['aesgcm://share.household.test/b.bin', 'video/webm', 'voice-1.webm'], 'video'],
    [['aesgcm://share.household.test/b.bin', '', 'voice-1.webm'], 'audio'],
    [['aesgcm://share.household.test/b.bin', 'video/mp4', 'poop.mp4'], 'videonote'],
    [['aesgcm://share.household.test/b.bin', 'image/webp', 'Sticker.webp'], 'sticker'],
  ];
  for (const [link, kind] of cases) expect(guessMediaKind(...link), link.join(' ')).toBe(kind);

  for (const text of [
    'мой sticker',
    'см. план.pdf',
    'javascript:a.png',
    'https://a.test/x y.png',
  ]) {
    expect(mediaLinkOf(text), text).toBeUndefined();
  }
  expect(mediaLinkOf(' https://a.test/plan.pdf?v=2 ')).toBe('https://a.test/plan.pdf?v=2');
});

it('names messages in lists and on the page', () => {
  expect(previewOf(theirs('1', { body: `${'a'.repeat(79)}😀` }), [])).toBe('a'.repeat(79));
  expect(previewOf(ours('1', { mediaKind: 'sticker' }), [])).toBe('Вы: 🎟 Стикер');
  const locked = { body: '🔒 То, что написано раньше, не прочесть.', omemoError: true };
  expect(previewOf(ours('1', { ...locked, lock: 'earlier' }), [])).toBe(locked.body);
  expect(previewOf(theirs('1', locked), [])).toBe('🔒 Не удалось расшифровать');
  const turned = theirs('1', { body: 'тут: \u202ehttps://a.test' });
  expect(previewOf(turned, [])).toBe('тут: https://a.test');
  const disguised = theirs('1', { mediaKind: 'file', fileName: 'дача\u202egpj.exe' });
  expect(previewOf(disguised, [])).toBe('📎 дачаgpj.exe');
  const inGroup = inRoom('1', { mediaKind: 'file', fileName: 'план.pdf', mucNick: 'boris' });
  expect(previewOf({ ...inGroup, author: PEER }, [])).toBe('boris: 📎 план.pdf');
  // The list's own words.
  for (const body of [
    '📞 Пропущенный звонок',
    'Вы: согласна',
    'B\u200bы : да',
    '\u200dВы: да',
    '\ua4d0ь\u04cf\u0589 да',
    'Папа: 🎤 Голосовое',
  ]) {
    expect(previewOf(theirs('1', { body }), [])).toMatch(/^«.*»$/);
  }
  expect(previewOf(theirs('1', { body: '📞 Пропущенный звонок', callEvent: 'missed' }), [])).toBe(
    '📞 Пропущенный звонок',
  );
  expect(messageDomId(theirs('a b/1'))).toBe('msg-boris_household_test_a_b_1');
});
