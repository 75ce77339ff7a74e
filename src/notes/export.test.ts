import { expect, it } from 'vitest';
import { bundleMarkdown, noteFileName, notesZip, noteToMarkdown } from './export';

const note = (title: string, body = '', updated = 0) => ({ id: title, title, body, updated });

it.each([
  [
    ['План', 'план', 'План'],
    ['План.md', 'план (2).md', 'План (3).md'],
  ],
  [
    ['CON', 'com7', 'con.txt'],
    ['_CON.md', '_com7.md', 'con.txt.md'],
  ],
  [
    ['a/b\\c', '***', ' .. '],
    ['a_b_c.md', '_.md', 'без названия.md'],
  ],
  [[`${'я'.repeat(79)}🍒`], [`${'я'.repeat(79)}.md`]],
])('names the files of %j', (titles, names) => {
  const used = new Set<string>();
  expect(titles.map((title) => noteFileName(title, used))).toEqual(names);
});

it('writes times that are dates, and leaves the others out', () => {
  expect(noteToMarkdown(note('a', 'текст', 1000))).toContain('updated: 1970-01-01T00:00:01.000Z');
  expect(noteToMarkdown(note('a', 'текст', 1e300))).not.toContain('updated');
});

it('packs what other programs unpack', async () => {
  const archive = notesZip([note('План', 'Вишня', 1e300), note('план', 'Сливки')], Date.now());
  const bytes = new Uint8Array(await archive.arrayBuffer());
  const view = new DataView(bytes.buffer);
  const end = bytes.length - 22;
  expect(view.getUint32(end, true)).toBe(0x06054b50);
  expect(view.getUint16(end + 10, true)).toBe(2);
  const directory = view.getUint32(end + 16, true);
  expect(view.getUint32(directory, true)).toBe(0x02014b50);
  // From DOS, Linux would read the names in an old Western alphabet.
  expect(view.getUint8(directory + 5)).toBe(3);
  expect(view.getUint16(directory + 40, true).toString(8)).toBe('100644');
  const nameLength = view.getUint16(26, true);
  const size = view.getUint32(22, true);
  const text = new TextDecoder().decode(bytes.subarray(30 + nameLength, 30 + nameLength + size));
  expect(text).toMatch(/Вишня$/);
});

it('puts all notes into one text', () => {
  const text = bundleMarkdown([note('План', 'Вишня\n\n'), note(' ', '')]);
  expect(text).toBe('# План\n\nВишня\n\n---\n\n# без названия\n');
});
