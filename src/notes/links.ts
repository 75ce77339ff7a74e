import type { Note } from './vault';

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
  const targets = new Set<string>();
  for (const title of linksIn(body)) {
    const target = index.get(title.trim().toLowerCase())?.find((other) => other !== id);
    if (target !== undefined) targets.add(target);
  }
  return [...targets];
}

/** Whether lists show both alike. */
export function haveSameNames(before: readonly Note[], now: readonly Note[]): boolean {
  return isEach(before, now, (a, b) => a.id === b.id && a.title === b.title);
}

export function haveSameLinks(before: readonly Note[], now: readonly Note[]): boolean {
  return isEach(
    before,
    now,
    (a, b) => [...linksIn(a.body)].join(']') === [...linksIn(b.body)].join(']'),
  );
}

function isEach(
  before: readonly Note[],
  now: readonly Note[],
  isSame: (before: Note, now: Note) => boolean,
): boolean {
  return (
    before.length === now.length &&
    before.every((note, at) => {
      const other = now[at];
      return other === note || (other !== undefined && isSame(note, other));
    })
  );
}

/** An expression would read the rest of a text again from each bracket that nothing closes. */
function* linksIn(body: string): Generator<string> {
  let start = body.indexOf('[[');
  while (start >= 0) {
    const end = body.indexOf(']', start + 2);
    if (end < 0) return;
    const isLink = end > start + 2 && body[end + 1] === ']';
    if (isLink) yield body.slice(start + 2, end);
    start = body.indexOf('[[', end + (isLink ? 2 : 1));
  }
}
