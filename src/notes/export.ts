import type { Note } from './vault';
import { storedZip } from './zip';

/** What no system takes in a file's name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are among it
const FORBIDDEN = /[\\/:*?"<>|\u0000-\u001f]+/g;
const RESERVED = /^(con|prn|aux|nul|(com|lpt)\d)$/i;
const MAX_NAME_LENGTH = 80;
const MAX_TIME = 8.64e15;

export const UNTITLED = 'без названия';

export type ExportKind = 'zip' | 'md';

interface ExportFile {
  name: string;
  file: Blob;
}

/** All notes in a form that other programs read. */
export function exportFile(notes: readonly Note[], kind: ExportKind, now = Date.now()): ExportFile {
  const name = `zerorev-${new Date(now).toISOString().slice(0, 10)}.${kind}`;
  if (kind === 'zip') return { name, file: notesZip(notes, now) };
  return { name, file: new Blob([bundleMarkdown(notes)], { type: 'text/markdown' }) };
}

export function notesZip(notes: readonly Note[], now: number): Blob {
  const used = new Set<string>();
  return storedZip(
    notes.map((note) => ({
      name: noteFileName(note.title, used),
      data: new TextEncoder().encode(noteToMarkdown(note)),
      mtime: timeOf(note) || now,
    })),
  );
}

export function bundleMarkdown(notes: readonly Note[]): string {
  const blocks = notes.map(({ title, body }) =>
    `# ${title.trim() || UNTITLED}\n\n${body}`.trimEnd(),
  );
  // Directly under a text the line would make a heading of it.
  return `${blocks.join('\n\n---\n\n')}\n`;
}

export function noteToMarkdown(note: Note): string {
  const updated = timeOf(note);
  return [
    '---',
    `title: ${JSON.stringify(note.title)}`,
    `id: ${JSON.stringify(note.id)}`,
    ...(updated ? [`updated: ${new Date(updated).toISOString()}`] : []),
    '---',
    '',
    note.body,
  ].join('\n');
}

/** A name that every system takes, and none of `used` in whatever case. */
export function noteFileName(title: string, used: Set<string>): string {
  const plain = title
    .replace(FORBIDDEN, '_')
    .replace(/\s+/g, ' ')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, MAX_NAME_LENGTH)
    // Half of an emoji is none.
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
  const name = RESERVED.test(plain) ? `_${plain}` : plain || UNTITLED;
  let candidate = `${name}.md`;
  for (let number = 2; used.has(candidate.toLowerCase()); number += 1) {
    candidate = `${name} (${number}).md`;
  }
  used.add(candidate.toLowerCase());
  return candidate;
}

/** A time that is no date counts as none. */
function timeOf({ updated }: Note): number {
  return updated > 0 && updated <= MAX_TIME ? updated : 0;
}
