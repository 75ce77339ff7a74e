import { expect, it } from 'vitest';
import { serverNow } from '../chats/server-clock';
import { NS, xml } from '../chats/stanza';
import { utf8ToBase64 } from '../common/bytes';
import { parseDeskMessage } from './desk/messages';
import { parseLinkSignal } from './signal';

const signal = (attrs: Record<string, unknown>, body?: string) => {
  const link = { xmlns: NS.LINK, action: 'bye', sid: 'sid123', id: '123 456-789', kind: 'web' };
  const child = body === undefined ? null : xml('body', null, body);
  const element = xml('link', { ...link, ts: String(serverNow()), ...attrs }, child);
  return parseLinkSignal(xml('message', { from: 'papa@household.test/pc' }, element), 1);
};

it('understands what a device says', () => {
  expect(signal({ action: 'offer' }, utf8ToBase64('v=0 ё'))).toMatchObject({
    ...{ action: 'offer', id: '123456789', kind: 'web', body: 'v=0 ё' },
    ...{ from: 'papa@household.test/pc', person: 'papa@household.test' },
  });
});

it.each([
  ['an unknown action', { action: 'constructor' }],
  ['an offer of nothing', { action: 'offer' }],
  ['another kind of device', { kind: 'android-tv' }],
  ['a short number', { id: '12345678' }],
  ['a session that no device names so', { sid: 'a-b-c-d' }],
  ['an old one', { ts: serverNow() - 61_000 }],
  ['one without a time', { ts: '' }],
])('doesn’t listen to %s', (_, attrs) => {
  expect(signal(attrs)).toBeNull();
});

it('doesn’t read what is too long or damaged', () => {
  expect(signal({}, utf8ToBase64('x'.repeat(36_001)))).toBeNull();
  expect(signal({}, '%%%')).toBeNull();
});

it.each([
  ['{"t":"chat","text":" Да\\u0000 "}', { t: 'chat', text: 'Да' }],
  ['{"t":"chat","text":"\\u0001 "}', null],
  [JSON.stringify({ t: 'chat', text: 'x'.repeat(2001) }), null],
  ['{"t":"chat"}', null],
  ['[]', null],
  [new ArrayBuffer(2), null],
])('reads from the channel only what can be meant: %s', (data, message) => {
  expect(parseDeskMessage(data)).toEqual(message);
});
