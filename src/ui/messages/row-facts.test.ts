import { expect, it } from 'vitest';
import { makeMessage } from './household.fixture';
import { relationTo } from './row-facts';

const MINUTE_MS = 60_000;

it.each([
  ['what the same person says soon after', {}, true],
  ['what is said after a pause', { ts: 5 * MINUTE_MS }, false],
  ['a deleted message', { retracted: true }, false],
  ['another person', { mucNick: 'Оля' }, false],
  ['a picture, which may show words of another person', { mediaKind: 'sticker' as const }, false],
  ['a quote', { replyToId: 'm1' }, false],
  ['an own message, though the other one calls himself "me"', { mine: true }, false],
])('hangs together with the message before: %s', (_, fields, expected) => {
  const first = makeMessage(1, { mine: false, mucNick: 'me', ts: 0 });
  const next = makeMessage(2, { mine: false, mucNick: 'me', ts: MINUTE_MS, ...fields });
  expect(relationTo(first, next).isFollowOn).toBe(expected);
});
