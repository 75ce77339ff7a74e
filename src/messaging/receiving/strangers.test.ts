import { beforeEach, expect, it } from 'vitest';
import { conversationKey } from '../../chats/conversation';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { addWithinReason } from './strangers';

const ME = bareJid('mama@household.test');
const PAPA = bareJid('papa@household.test');
const BOOK = 'Жук '.repeat(10_000);

const session = () => useSession.getState();
const chat = (jid: string) => session().messages[conversationKey(ME, jid)] ?? [];
let count = 0;

function write(from: BareJid, body = 'Привет', mine = false): boolean {
  const ends = mine ? { from: ME, to: from } : { from, to: ME };
  count += 1;
  return addWithinReason(from, { id: `m${count}`, ...ends, body, mine, ts: serverNow() + count });
}

beforeEach(() => {
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
});

it('keeps the newest of what a stranger writes without end, and all of everybody else', () => {
  const answered = bareJid('neighbour@household.test');
  const spammer = bareJid('spam@evil.test');
  write(answered, 'Кто там?', true);
  for (let at = 0; at < 40; at++) {
    for (const from of [spammer, answered, PAPA]) expect(write(from, BOOK)).toBe(true);
  }
  expect(chat(spammer).length).toBeLessThan(13);
  expect(chat(spammer).at(-1)?.id).toBe(`m${count - 2}`);
  expect([chat(answered).length, chat(PAPA).length]).toEqual([41, 40]);
  expect(write(bareJid('spam@evil.test'), 'Ж'.repeat(600_000))).toBe(true);
  expect(chat(spammer)).toHaveLength(1);
});

it('lets one sender with a thousand addresses fill neither the list nor the disk', () => {
  for (let at = 0; at < 1000; at++) write(bareJid(`u${at}@evil.test`));
  expect(session().contacts).toHaveLength(51);
  expect(write(bareJid('u1@evil.test'))).toBe(true);
  expect(write(PAPA)).toBe(true);
  // Nor keeps he out who is new in the family.
  expect(write(bareJid('olya@household.test'))).toBe(true);
});
