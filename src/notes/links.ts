import type { Note } from './vault';

const LINK = /\[\[([^\]]+)\]\]/g;

/** Two notes at most for each title: one may be the note that links. */
export type NotesByTitle = ReadonlyMap<string, readonly string[]>;

export function indexTitles(notes: readonly Note[]): NotesByTitle {
  const index = new Map<string, string[]>();
  for (const { id, title } of notes) {
    const name = title.trim().toLowerCase();
    const ids = index.get(name);
    if (!ids) index.set(name, [id]);
    else if (ids.length < 2) ids.push(id);
  }
  return index;
}

/** The notes that this one links to, in the order of their first mention. */
export function noteLinkTargets({ id, body }: Note, index: NotesByTitle): string[] {
  if (!body.includes('[[')) return [];
  const targets = new Set<string>();
  for (const [, title = ''] of body.matchAll(LINK)) {
    const target = index.get(title.trim().toLowerCase())?.find((other) => other !== id);
    if (target !== undefined) targets.add(target);
  }
  return [...targets];
}
