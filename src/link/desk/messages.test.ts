import { expect, it } from 'vitest';
import { isClipSendable, parseDeskMessage } from './messages';

const SCREEN = { id: 'screen:0:0', name: 'Экран 1' };
const FILE = { t: 'file', id: 'abc123', name: 'a.txt', size: 9001 };

it.each([
  { t: 'mons', items: [SCREEN] },
  { t: 'watching', id: 'screen:0:0' },
  { t: 'watch', id: 'screen:2528732444:0' },
  { t: 'arm', on: false },
  { t: 'ptr', x: 0, y: 1, b: 4 },
  { t: 'key', code: 'BracketLeft', down: true },
  { t: 'quality', q: 'sharp' },
  FILE,
  { t: 'chunk', id: 'abc123', i: 0, b64: 'AAE=' },
  { t: 'file-end', id: 'abc123', n: 2 },
  { t: 'clip', text: ' a\n' },
  { t: 'chat', text: 'Привет' },
])('takes %j as it is', (message) => {
  expect(parseDeskMessage(JSON.stringify({ ...message, more: 1 }))).toEqual(message);
});

it.each([
  ...[null, 'text', [], {}, { t: 'constructor' }, { t: 'toString' }, { t: 7 }],
  ...[
    { t: 'mons', items: [] },
    { t: 'mons', items: [SCREEN, { id: 'window:1:0' }] },
  ],
  ...[
    { t: 'watch', id: 'screen:' },
    { t: 'watching', id: 'screen:a b' },
    { t: 'arm', on: 1 },
  ],
  ...[
    { t: 'ptr', x: 1.01, y: 0, b: 0 },
    { t: 'ptr', x: 0, y: null, b: 0 },
  ],
  ...[
    { t: 'ptr', x: 0, y: 0, b: 5 },
    { t: 'key', code: 'Numpad1', down: true },
  ],
  ...[
    { t: 'key', code: 'KeyA' },
    { t: 'quality', q: 'best' },
  ],
  ...[
    { ...FILE, id: 'short' },
    { ...FILE, size: 0 },
    { ...FILE, size: 104857601 },
  ],
  ...[
    { ...FILE, size: 1.5 },
    { ...FILE, name: null },
    { t: 'chunk', id: 'abc123', i: 0, b64: 'я' },
  ],
  ...[
    { t: 'chunk', id: 'abc123', i: 12001, b64: 'AA' },
    { t: 'file-end', id: 'abc123', n: 0 },
  ],
  ...[
    { t: 'clip', text: '' },
    { t: 'clip', text: 'a'.repeat(16001) },
    { t: 'chat', text: ' \0' },
  ],
])('passes over %j', (message) => {
  expect(parseDeskMessage(JSON.stringify(message))).toBeNull();
});

it('makes names from elsewhere harmless', () => {
  const monitors = { t: 'mons', items: [{ id: 'screen:0:0', name: `\u202e ${'a'.repeat(50)}` }] };
  expect(parseDeskMessage(JSON.stringify(monitors))).toMatchObject({
    items: [{ name: 'a'.repeat(40) }],
  });
  expect(parseDeskMessage(JSON.stringify({ ...FILE, name: '../../a.txt' }))).toMatchObject({
    name: 'a.txt',
  });
});

it('knows which copied texts can travel', () => {
  expect(isClipSendable('я'.repeat(15_999))).toBe(true);
  expect(isClipSendable('я'.repeat(16_000))).toBe(false);
  // Each of these takes two characters on the way.
  expect(isClipSendable('\n'.repeat(12_000))).toBe(false);
});
