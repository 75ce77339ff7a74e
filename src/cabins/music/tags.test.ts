import { expect, it, vi } from 'vitest';
import { readAudioTags, readFileTags, titleFromFileName } from './tags';

const text = (words: string) => new TextEncoder().encode(words);
const bytes = (...parts: (string | readonly number[] | Uint8Array)[]) =>
  new Uint8Array(parts.flatMap((part) => [...(typeof part === 'string' ? text(part) : part)]));
const size = (length: number) => [0, 0, length >> 7, length & 127];
const frame = (id: string, data: Uint8Array, flags = 0) =>
  bytes(id, size(data.length), [0, flags], data);
const tag = (frames: Uint8Array, { version = 4, flags = 0 } = {}) =>
  bytes('ID3', [version, 0, flags], size(frames.length), frames, 'music');
const wide = (words: string) => [
  0xff,
  0xfe,
  ...[...words].flatMap((c) => [c.charCodeAt(0) & 255, c.charCodeAt(0) >> 8]),
];

it('reads what files say of themselves, however it is written', async () => {
  const cover = frame('APIC', bytes([1], 'png', [0, 3], wide('c'), [0, 0], 'PICTURE'));
  const frames = bytes(
    frame('TIT2', bytes([3], 'Звезда')),
    frame('TALB', bytes([3], 'zipped'), 0x08),
    frame('TPE1', bytes([1], wide('Кино'))),
    cover,
  );
  const read = readAudioTags(tag(frames));
  expect(read).toMatchObject({ title: 'Звезда', artist: 'Кино' });
  expect(read.album).toBeUndefined();
  expect(read.cover?.type).toBe('image/png');
  expect(await read.cover?.text()).toBe('PICTURE');

  const page = frame('APIC', bytes([0], 'text/html', [0, 3, 0], '<script>'));
  expect(readAudioTags(tag(page)).cover?.type).toBe('application/octet-stream');

  const old = bytes('TAG', 'Old song'.padEnd(30, '\0'), 'Somebody'.padEnd(95, '\0'));
  for (const unread of [tag(frames, { flags: 0x80 }), tag(frames, { version: 2 }), bytes('x')]) {
    expect(readAudioTags(bytes(unread, old))).toEqual({ title: 'Old song', artist: 'Somebody' });
  }
  // Cut off anywhere, it gives less and doesn't fail.
  const whole = tag(frames);
  for (let length = 0; length < whole.length; length++) readAudioTags(whole.slice(0, length));
});

it('reads Russian that calls itself Latin', () => {
  // As Windows writes it, and as other programs do.
  const windows = [0xc3, 0xf0, 0xf3, 0xef, 0xef, 0xe0, 0x20, 0xea, 0xf0, 0xee, 0xe2, 0xe8];
  const titleOf = (...title: Parameters<typeof bytes>) =>
    readAudioTags(tag(frame('TIT2', bytes([0], ...title)))).title;
  expect(titleOf(windows)).toBe('Группа крови');
  expect(titleOf('Группа крови')).toBe('Группа крови');
  expect(titleOf([0xc9], 't', [0xe9])).toBe('Été');
  const old = bytes('TAG', windows, new Uint8Array(113));
  expect(readAudioTags(old)).toEqual({ title: 'Группа крови' });
});

it('leaves the sound unread in a file that begins with it', async () => {
  const old = bytes('TAG', 'Old song'.padEnd(125, '\0'));
  const wave = new Blob(['RIFF\x10\x7f\x7f\x02WAVEfmt ', new Uint8Array(1_000_000), old]);
  const { contexts } = vi.spyOn(Blob.prototype, 'arrayBuffer').mock;
  expect(await readFileTags(wave)).toEqual({ title: 'Old song' });
  expect(Math.max(...contexts.map((read) => (read as Blob).size))).toBeLessThan(1000);
});

it('stops no window, however much a file says', () => {
  const one = frame('TXXX', bytes([3]));
  const head = bytes('ID3', [4, 0, 0, 127, 127, 127, 127]);
  const endless = new Uint8Array(head.length + one.length * 2_000_000);
  endless.set(head);
  for (let at = head.length; at < endless.length; at += one.length) endless.set(one, at);
  const since = performance.now();
  readAudioTags(endless);
  expect(performance.now() - since).toBeLessThan(200);
});

it.each([
  ['Группа_крови - Кино – Звезда.mp3', 'Группа крови', 'Кино – Звезда'],
  ['track-01.flac', '', 'track-01'],
  ['.mp3', '', '.mp3'],
])('takes a name for %s', (name, artist, title) => {
  expect(titleFromFileName(name)).toEqual({ artist, title });
});
