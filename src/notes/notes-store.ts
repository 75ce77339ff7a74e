import { create, useStore } from 'zustand';
import { type Account, perAccount } from '../chats/account';
import { accountRecord } from '../chats/account-record';
import { serverNow } from '../chats/server-clock';
import { bareJid } from '../common/jid';
import { createDelayedWrite } from '../platform/delayed-write';
import { Failure } from '../platform/failure';
import { createIndexedTable } from '../platform/indexed-table';
import { appLog } from '../platform/log';
import { readOlderVault } from './older-notes';
import {
  EMPTY_VAULT,
  mergeVaults,
  type Note,
  type NotesVault,
  parseVault,
  purgeTrash,
  type TrashedNote,
} from './vault';

const SAVE_DELAY_MS = 400;
/** Whose notes a guest writes. */
const NO_ACCOUNT = bareJid('local');

interface NotesState {
  vault: NotesVault;
  isLoaded: boolean;
  /** Why the last changes would not survive the end of the program. */
  problem: 'quota' | 'error' | null;
}

type Entry = Note | TrashedNote;

/** The notes of the account that is logged in. */
export const accountNotes = perAccount(openNotes);

export function useNotes<Value>(select: (state: NotesState) => Value): Value {
  return useStore(accountNotes().store, select);
}

/** Of the notes that were opened last; whoever has opened none has nothing to write. */
let flushOpened = async () => {};

/** Ends when every change is on the disk, or can't get there. */
export function notesSaved(): Promise<void> {
  return flushOpened();
}

/**
 * Each note lies on the disk by itself, so a change costs one of them, however many there are. What
 * the disk has yet to take stands in a small record that is written at once.
 */
function openNotes({ jid, isCurrent }: Account) {
  const owner = jid || NO_ACCOUNT;
  const store = create<NotesState>(() => ({ vault: EMPTY_VAULT, isLoaded: false, problem: null }));
  const table = createIndexedTable<Entry>(`orvanta-notes:${owner}`);
  const order = accountRecord(owner, 'orvanta.zerorev.order:', readIds);
  const journal = accountRecord(owner, 'orvanta.zerorev.journal:', parseVault);
  const unsaved = new Map<string, Entry>();
  let isOrdered = true;
  let writing: Promise<void> = Promise.resolve();
  const saving = createDelayedWrite(save, SAVE_DELAY_MS);
  /** Another window may show the same note, and would write its older text over this one. */
  const windows = new BroadcastChannel(`orvanta-notes:${owner}`);
  windows.onmessage = () => {
    if (isCurrent()) void refresh();
    else windows.close();
  };
  let loading = tryToLoad();

  function tryToLoad(): Promise<void> {
    return load().catch((error) => {
      appLog.error('notes', 'notes not read', error);
      store.setState({ problem: 'error' });
    });
  }

  async function load(): Promise<void> {
    const older = readOlderVault(owner);
    const stored = toVault(await table.entries(), order.read());
    const all = mergeVaults(mergeVaults(journal.read(), stored), older.vault);
    const { vault } = store.getState();
    store.setState({ vault: stored, isLoaded: true, problem: null });
    // Nothing comes back from there, and either clock may be wrong: both have to agree.
    const now = Math.min(serverNow(), Date.now());
    change(purgeTrash(mergeVaults(vault, all), now));
    await flush();
    if (unsaved.size === 0) older.forget();
  }

  /** Shows the notes as they are now, and has the changed ones written. */
  function change(vault: NotesVault): void {
    const { vault: before } = store.getState();
    const known = new Set<Entry>([...before.notes, ...before.trash]);
    const entries = [...vault.notes, ...vault.trash];
    const changed = entries.filter((entry) => !known.has(entry));
    for (const entry of changed) unsaved.set(entry.id, entry);
    isOrdered &&= isSameOrder(before.notes, vault.notes);
    store.setState({ vault });
    if (changed.length > 0 || !isOrdered) saving.soon();
    // What has left the trash for good.
    const kept = new Set(entries.map(({ id }) => id));
    for (const { id } of before.trash) if (!kept.has(id)) void table.delete(id).catch(() => {});
  }

  function save(): void {
    const batch = new Map(unsaved);
    journal.write(toVault(batch, []));
    writing = writing.then(() => write(batch));
  }

  async function write(batch: ReadonlyMap<string, Entry>): Promise<void> {
    try {
      await table.putAll(batch);
      for (const [id, entry] of batch) if (unsaved.get(id) === entry) unsaved.delete(id);
      if (unsaved.size === 0) journal.write(null);
      if (!isOrdered) isOrdered = order.write(store.getState().vault.notes.map(({ id }) => id));
      store.setState({ problem: null });
      windows.postMessage(null);
    } catch (error) {
      appLog.warn('notes', 'notes not saved yet', error);
      // On a full disk Chromium says one of these.
      const isFull =
        error instanceof DOMException &&
        /^(QuotaExceeded|Data)Error|NO_SPACE/.test(`${error.name} ${error.message}`);
      // The small record alone is no safe place: a full disk doesn't take it either.
      store.setState({ problem: isFull ? 'quota' : 'error' });
    }
  }

  async function flush(): Promise<void> {
    if (unsaved.size > 0 || !isOrdered) saving.now();
    await writing;
  }

  /** Tries again what could not be read before; false when it still can't be. */
  async function whenLoaded(): Promise<boolean> {
    const { isLoaded, problem } = store.getState();
    if (!isLoaded && problem) loading = tryToLoad();
    await loading;
    return store.getState().isLoaded;
  }

  /** Takes what another window has written meanwhile, or what could not be read before. */
  async function refresh(): Promise<void> {
    if (!(await whenLoaded())) return;
    const stored = toVault(await table.entries(), order.read());
    const { vault } = store.getState();
    const merged = mergeVaults(vault, stored);
    store.setState({ vault: merged });
  }

  flushOpened = flush;
  return {
    store,
    change,
    flush,
    /** Adds the notes of a copy; the later change of each note wins. */
    async merge(copy: NotesVault): Promise<NotesState['problem']> {
      // Otherwise its older notes would take the place of those that nobody has read yet.
      if (!(await whenLoaded())) return 'error';
      change(mergeVaults(store.getState().vault, copy));
      await flush();
      return store.getState().problem;
    },
    refresh,
    /** All there is, for a copy. */
    async whole(): Promise<NotesVault> {
      if (!(await whenLoaded())) throw new Failure('notes_unread');
      return store.getState().vault;
    },
  };
}

function toVault(entries: ReadonlyMap<string, Entry>, ids: readonly string[]): NotesVault {
  const places = new Map(ids.map((id, place) => [id, place]));
  const notes: Note[] = [];
  const trash: TrashedNote[] = [];
  for (const entry of entries.values()) {
    if ('deletedAt' in entry) trash.push(entry);
    else notes.push(entry);
  }
  // New ones, whose place nobody has written down, stand first.
  const placeOf = ({ id }: Note) => places.get(id) ?? -1;
  notes.sort((a, b) => placeOf(a) - placeOf(b) || b.updated - a.updated);
  return { v: 1, notes, trash: trash.sort((a, b) => b.deletedAt - a.deletedAt) };
}

function isSameOrder(before: readonly Note[], after: readonly Note[]): boolean {
  return before.length === after.length && after.every(({ id }, at) => id === before[at]?.id);
}

function readIds(stored: unknown): readonly string[] {
  return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
}
