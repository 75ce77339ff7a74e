import { beforeEach, expect, it } from 'vitest';
import { forgotten } from '../../chats/forgotten';
import { noteServerTime } from '../../chats/server-clock';
import { xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import type { MessageChange } from '../sending/payloads';
import { toggleReaction } from '../sending/reactions';
import { takeChange } from './changes';
import { parseReactions } from './reactions';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

const session = () => useSession.getState();
const find = (id: string, peer = PEER) => session().findMessage(peer, id);

function message(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PEER, to: ME, body: `text ${id}`, ts: Number(id), mine: false, ...fields };
}

/** Somebody proven changes a message at this second. */
function change(second: number, what: MessageChange, fields: Partial<ChatMessage> = {}): void {
  const { peer = PEER, ...rest } = fields as Partial<ChatMessage> & { peer?: typeof PEER };
  const proven = { authenticatedSender: PEER, encrypted: true, ts: second * 1000 };
  const msg = message(`c${second}`, { ...proven, ...rest });
  takeChange(peer, { msg, change: what, wantsReceipt: false, fullFrom: PEER });
}

const edit = (targetId: string, body: string) => ({ v: 1, kind: 'edit', targetId, body }) as const;
const retract = (targetId: string) => ({ v: 1, kind: 'retract', targetId }) as const;
const react = (targetId: string, ...emojis: string[]) =>
  ({ kind: 'react', targetId, emojis }) as const;

beforeEach(() => {
  localStorage.clear();
  session().reset();
  session().setOnline(`${ME}/desk`);
});

it('lets only the proven author change the words of a message', () => {
  session().addMessage(message('1'));
  session().addMessage(message('2', { mine: true, from: ME, to: PEER }));
  session().addMessage(message('3', { from: ROOM, to: ROOM, mucNick: 'Боря' }));
  change(1, edit('2', 'x'));
  change(2, edit('1', 'x'), { authenticatedSender: ME });
  change(3, retract('1'), { authenticatedSender: undefined });
  change(4, retract('1'), { encrypted: false });
  change(5, retract('3'), { peer: ROOM } as Partial<ChatMessage>);
  expect(['1', '2'].map((id) => find(id)?.body)).toEqual(['text 1', 'text 2']);
  expect(find('3', ROOM)?.retracted).toBeUndefined();

  change(6, edit('2', 'новый'), { authenticatedSender: ME });
  change(7, retract('1'));
  change(8, edit('1', 'x'));
  change(9, react('1', '👍'));
  expect([find('2')?.body, find('1')?.body]).toEqual(['новый', 'Сообщение удалено']);
  expect(find('1')?.reactions).toBeUndefined();
});

it('lets a device that the user has refused change only what was written on it', () => {
  const isFromRefused = true;
  session().addMessage(message('1'));
  session().addMessage(message('2', { isFromRefused }));
  for (const id of ['1', '2']) {
    change(3, edit(id, 'Займи 5000'), { isFromRefused });
    change(4, react(id, '👍'), { isFromRefused });
  }
  change(5, retract('1'), { isFromRefused });
  expect(find('1')).toEqual(message('1'));
  expect(find('2')).toMatchObject({ body: 'Займи 5000', isFromRefused });
});

it('shows the newest edit and the newest choice of each person, in whatever order they come', () => {
  session().addMessage(message('1'));
  change(20, edit('1', 'второй'));
  change(10, edit('1', 'первый'));
  change(30, react('1', '❤️'));
  change(25, react('1', '👍'));
  change(26, react('1', '🔥'), { authenticatedSender: ME });
  expect(find('1')).toMatchObject({ body: 'второй', reactions: { '❤️': [PEER], '🔥': [ME] } });
  change(40, react('1'));
  change(30, react('1', '❤️'));
  expect(find('1')?.reactions).toEqual({ '🔥': [ME] });
});

it('shows the last words also when the edit before them has come late', () => {
  session().addMessage(message('1'));
  change(20, edit('1', 'первый'), { id: 'first' });
  // The line broke, and the archive knows when both were sent.
  change(10, edit('1', 'первый'), { id: 'first' });
  change(11, edit('1', 'второй'));
  expect(find('1')?.body).toBe('второй');
});

it('has nobody agree to other words that come under the id of an edit', () => {
  session().addMessage(message('1'));
  const names = ['семь', 'восемь', 'сто'].map((body, at) => {
    change(10 * (at + 1), edit('1', body), { id: at === 1 ? 'other' : 'same' });
    return find('1')?.editId;
  });
  expect(find('1')?.body).toBe('сто');
  expect(new Set(names).size).toBe(3);
});

it('knows an edit also by its id alone, as older versions name it', () => {
  session().addMessage(message('1'));
  change(10, edit('1', 'семь'), { id: 'ed' });
  change(20, { ...react('1', '❤️'), seenEdit: 'ed' });
  expect(find('1')?.reactedTo).toEqual({ [PEER]: find('1')?.editId });
});

it('gives a heart to nothing that a member has told others by the same id', () => {
  const said = (id: string) => ({ from: ROOM, to: ROOM, stanzaIds: [{ by: ROOM, id }] });
  session().addMessage(message('1', said('a')));
  session().addMessage(message('2', { from: ROOM, to: ROOM }));
  const heart = (targetId: string, idInRoom: string) => ({ ...react(targetId, '❤️'), idInRoom });
  const inRoom = { peer: ROOM } as Partial<ChatMessage>;
  change(3, heart('1', 'b'), inRoom);
  expect(find('1', ROOM)?.reactions).toBeUndefined();
  change(4, heart('1', 'a'), inRoom);
  // Not every room has an archive that gives names.
  change(5, heart('2', 'c'), inRoom);
  for (const id of ['1', '2']) expect(find(id, ROOM)?.reactions).toEqual({ '❤️': [PEER] });
});

it('takes the user’s next choice for the newest, whatever clock the last one had', () => {
  const inSeconds = (seconds: number) => Date.now() + seconds * 1000;
  noteServerTime(new Date().toISOString());
  session().addMessage(message('1'));
  for (const at of [inSeconds(3), inSeconds(100_000)]) {
    session().setMessageReactions(PEER, '1', ME, ['❤️'], at);
    toggleReaction(PEER, '1', '❤️');
    expect(find('1')?.reactions).toEqual({});
  }
  session().applyMessageCorrection(PEER, '1', 'из будущего', inSeconds(100_000));
  change(inSeconds(1) / 1000, edit('1', 'теперь'));
  expect(find('1')?.body).toBe('теперь');
});

it('keeps what comes before its message, also over a restart', () => {
  change(20, edit('1', 'второй'));
  change(10, edit('1', 'первый'));
  change(30, react('1', '👍'));
  change(40, retract('2'));
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().prependMessages(PEER, [message('1'), message('2')]);
  expect(find('1')).toMatchObject({ body: 'второй', reactions: { '👍': [PEER] } });
  expect(find('2')?.retracted).toBe(true);
});

it('lets nobody crowd out what others have changed, nor fill the storage', () => {
  const OLYA = bareJid('olya@household.test');
  change(1, retract('1'));
  // Others know the id of a change.
  change(1, retract('2'), { authenticatedSender: OLYA });
  for (let second = 2; second < 22; second++) {
    change(second, edit(`none${second}`, 'x'.repeat(30_000)), { authenticatedSender: OLYA });
  }
  expect(JSON.stringify({ ...localStorage }).length).toBeLessThan(400_000);
  session().prependMessages(PEER, [message('1')]);
  expect(find('1')?.retracted).toBe(true);
});

it('lets nobody take away what somebody else has written and does not open yet', () => {
  session().addMessage(message('c1', { mine: true, from: ME, to: PEER, omemoError: true }));
  change(1, retract('none'));
  expect(find('c1')?.omemoError).toBe(true);
});

it('leaves nothing of an edit that opened only later, and nothing of it where a newer one stands', () => {
  session().addMessage(message('1'));
  session().addMessage(message('c2', { omemoError: true, body: '🔒', ts: 2000 }));
  session().addMessage(message('c3', { omemoError: true, body: '🔒', ts: 2001 }));
  change(3, edit('1', 'новый'));
  change(2, edit('1', 'старый'));
  expect([find('1')?.body, find('c2'), find('c3')]).toEqual(['новый', undefined, undefined]);
  // Who answered meanwhile had read the old words.
  expect(find('1')).toMatchObject({ editedAt: 2001, openedAt: expect.closeTo(Date.now(), -5) });
  // Anybody may give theirs the id of a message that somebody else has written in a room.
  expect(forgotten().has(ROOM, message('c2', { from: ROOM, to: ROOM }))).toBe(false);
  expect(session().contacts[0]?.lastPreview).toBe('новый');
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
  expect(parse([...words, ...pictures, ...words])).toEqual(pictures);
  const many = Array.from({ length: 5000 }, (_, at) => String.fromCodePoint(0x1f300 + at));
  expect(parse(many)?.length).toBeLessThan(50);

  function parse(texts: string[]) {
    const reactions = texts.map((text) => xml('reaction', null, text));
    const element = xml('reactions', { xmlns: 'urn:xmpp:reactions:0', id: '1' }, reactions);
    const reaction = parseReactions(xml('message', { from: PEER }, element));
    return reaction?.kind === 'react' ? reaction.emojis : undefined;
  }
});
