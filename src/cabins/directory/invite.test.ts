import { expect, it } from 'vitest';
import { ROOM_INVITE_PREFIX } from '../../chats/hidden-bodies';
import { bareJid } from '../../common/jid';
import { encodeRoomInvite, isInviteBetween, parseRoomInvite, type RoomInvite } from './invite';

const DAY_MS = 24 * 3_600_000;
const [mama, papa] = [bareJid('mama@household.test'), bareJid('papa@household.test')];
const INVITE: RoomInvite = {
  v: 1,
  sender: mama,
  recipient: papa,
  room: bareJid('music-1@groups.household.test'),
  name: 'Кухня',
  issuedAt: 1_800_000_000_000,
  nonce: crypto.randomUUID(),
  pin: '4071',
};

it('reads what it writes, and nothing else', () => {
  const text = encodeRoomInvite(INVITE);
  expect(parseRoomInvite(text)).toEqual(INVITE);
  for (const change of [
    { v: 2 },
    { name: ' ' },
    { name: 'к'.repeat(181) },
    { pin: '407' },
    { pin: undefined, more: 1 },
    { nonce: 'a'.repeat(31) },
    { issuedAt: '1800000000000' },
    { room: 'music-1@groups.household.test/papa' },
    { sender: `${'m'.repeat(3071)}@household.test` },
  ]) {
    const changed = ROOM_INVITE_PREFIX + JSON.stringify({ ...INVITE, ...change });
    expect(parseRoomInvite(changed), JSON.stringify(change).slice(0, 60)).toBeNull();
  }
  expect(parseRoomInvite(text.slice(1))).toBeNull();
  expect(parseRoomInvite(text + ' '.repeat(12_000))).toBeNull();
  expect(() => encodeRoomInvite({ ...INVITE, name: '' })).toThrow();
});

it.each([
  ['five minutes ahead', { now: -5 * 60_000 }, true],
  ['later than that', { now: -5 * 60_000 - 1 }, false],
  ['a week old', { now: 7 * DAY_MS }, true],
  ['older', { now: 7 * DAY_MS + 1 }, false],
  ['from somebody else', { from: bareJid('olya@household.test') }, false],
  ['for somebody else', { to: bareJid('olya@household.test') }, false],
  ['from oneself', { from: papa }, false],
])('looks at an invitation that is %s', (_name, change, isTaken) => {
  const { now, ...road } = { from: mama, to: papa, now: 0, ...change };
  expect(isInviteBetween(INVITE, { ...road, now: INVITE.issuedAt + now })).toBe(isTaken);
});
