import { isRecord } from '../common/record';

export const TRASH_DAYS = 30;
const TRASH_MS = TRASH_DAYS * 24 * 60 * 60_000;

export interface Note {
  readonly id: string;
  readonly title: string;
  /** A title in double square brackets links to that note. */
  readonly body: string;
  /** In the server's time, like `deletedAt`. */
  readonly updated: number;
}

export interface TrashedNote extends Note {
  readonly deletedAt: number;
}

/** All notes of an account as the user has them in order, and what was thrown away, latest first. */
export interface NotesVault {
  readonly v: 1;
  readonly notes: readonly Note[];
  readonly trash: readonly TrashedNote[];
}

export const EMPTY_VAULT: NotesVault = { v: 1, notes: [], trash: [] };

export function newNote(now: number): Note {
  const [chance = 0] = crypto.getRandomValues(new Uint32Array(1));
  const id = `${now}-${chance.toString(16).padStart(8, '0')}`;
  return { id, title: 'Новая заметка', body: '', updated: now };
}

/** What is usable of any JSON value. Entries without an id are left out. */
export function parseVault(value: unknown): NotesVault {
  if (!isRecord(value)) return EMPTY_VAULT;
  return {
    v: 1,
    notes: parseNotes(value.notes),
    trash: entriesOf(value.trash).flatMap((entry) => {
      const note = readNote(entry);
      return note ? { ...note, deletedAt: readTime(entry.deletedAt) } : [];
    }),
  };
}

export function parseNotes(list: unknown): Note[] {
  return entriesOf(list).flatMap((entry) => readNote(entry) ?? []);
}

/** Later than the text before by any clock, so that no older copy brings that back. */
export function editNote(
  vault: NotesVault,
  note: Note,
  fields: Partial<Pick<Note, 'title' | 'body'>>,
  now: number,
): NotesVault {
  const edited = { ...note, ...fields, updated: Math.max(now, note.updated + 1) };
  return { ...vault, notes: vault.notes.map((entry) => (entry === note ? edited : entry)) };
}

export function trashNote(vault: NotesVault, id: string, now: number): NotesVault {
  const note = vault.notes.find((entry) => entry.id === id);
  if (!note) return vault;
  const deletedAt = Math.max(now, note.updated);
  return {
    v: 1,
    notes: without(vault.notes, id),
    trash: [{ ...note, deletedAt }, ...without(vault.trash, id)],
  };
}

export function restoreNote(vault: NotesVault, id: string, now: number): NotesVault {
  const found = vault.trash.find((entry) => entry.id === id);
  if (!found) return vault;
  const { deletedAt, ...note } = found;
  // Later than its deletion by any clock, so that no older copy throws it away again.
  const updated = Math.max(now, note.updated, deletedAt + 1);
  return {
    v: 1,
    notes: [{ ...note, updated }, ...without(vault.notes, id)],
    trash: without(vault.trash, id),
  };
}

/** Leaves out what has lain in the trash for too long. */
export function purgeTrash(vault: NotesVault, now: number): NotesVault {
  const trash = vault.trash.filter(({ deletedAt }) => now - deletedAt < TRASH_MS);
  return trash.length === vault.trash.length ? vault : { ...vault, trash };
}

/** The last change of each note wins, and its deletion counts as one. */
export function mergeVaults(first: NotesVault, second: NotesVault): NotesVault {
  const notes = latest([...first.notes, ...second.notes], ({ updated }) => updated);
  const trash = latest([...first.trash, ...second.trash], ({ deletedAt }) => deletedAt);
  const isDeleted = (id: string) => {
    const deletedAt = trash.get(id)?.deletedAt;
    return deletedAt !== undefined && deletedAt >= (notes.get(id)?.updated ?? 0);
  };
  return {
    v: 1,
    notes: [...notes.values()].filter(({ id }) => !isDeleted(id)),
    trash: [...trash.values()]
      .filter(({ id }) => isDeleted(id))
      .sort((a, b) => b.deletedAt - a.deletedAt),
  };
}

function latest<Entry extends Note>(
  entries: readonly Entry[],
  timeOf: (entry: Entry) => number,
): Map<string, Entry> {
  const kept = new Map<string, Entry>();
  for (const entry of entries) {
    const before = kept.get(entry.id);
    if (!before || timeOf(entry) > timeOf(before)) kept.set(entry.id, entry);
  }
  return kept;
}

function without<Entry extends Note>(entries: readonly Entry[], id: string): Entry[] {
  return entries.filter((entry) => entry.id !== id);
}

function entriesOf(list: unknown): Record<string, unknown>[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

function readNote({ id, title, body, updated }: Record<string, unknown>): Note | null {
  if (typeof id !== 'string' || !id) return null;
  return { id, title: readText(title), body: readText(body), updated: readTime(updated) };
}

const readText = (value: unknown): string => (typeof value === 'string' ? value : '');

function readTime(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}
