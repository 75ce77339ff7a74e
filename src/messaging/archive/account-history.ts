import { getBridge } from '../../bridge/bridge';
import type { ChatMessage, MessageMap } from '../../chats/types';
import { appLog } from '../../platform/log';
import { isMessage, mergeChatLists } from './merge-chats';

/** A change must be on the disk 1.2 s later, and writing takes its time too. */
const HISTORY_WRITE_DELAY_MS = 1000;
/** A full disk or a held file may be all right again by then. */
const RETRY_DELAY_MS = 30_000;
/** So many chats come first and fast, because people look at them; the others must not disturb. */
const NEWEST_CHATS = 24;
const NEWEST_AT_ONCE = 8;
const OTHERS_AT_ONCE = 2;

type Messages = readonly ChatMessage[];

/** Where the lists of an account are shown; it is told of each list that came from the disk. */
export interface ShownLists {
  show(chatKey: string, messages: Messages): void;
  /** The chats in the order in which people will want to see them. */
  order(chatKeys: readonly string[]): string[];
}

export type AccountHistory = ReturnType<typeof createAccountHistory>;

/**
 * The stored chats of one account. It loads them one after the other, joins them with what is there
 * already, and from then on keeps the disk equal to the lists it is shown.
 */
export function createAccountHistory(
  account: string,
  shown: ShownLists,
  /** Nothing is read before: another history of the same account may still be writing. */
  earlier: Promise<unknown>,
) {
  let lists: MessageMap = {};
  let isShown = true;
  /** The lists that stand on the disk, or are about to. */
  const stored = new Map<string, Messages>();
  const loads = new Map<string, Promise<void>>();
  const deleted = new Set<string>();
  /** Deleted chats whose files are still there. */
  const undeleted = new Set<string>();
  let retry: ReturnType<typeof setTimeout> | undefined;
  /** Starts the write that waits for a chat. */
  const waiting = new Map<string, () => void>();
  const writes = new Set<Promise<boolean>>();
  const opening = earlier.then(() => openChats(account));
  const newest = loadNewest();
  const ready = loadAll();

  async function loadNewest(): Promise<string[]> {
    const { chatKeys } = await opening;
    const ordered = shown.order(chatKeys);
    await loadChats(ordered.slice(0, NEWEST_CHATS), NEWEST_AT_ONCE);
    return ordered;
  }

  async function loadAll(): Promise<void> {
    try {
      const ordered = await newest;
      await loadChats(ordered.slice(NEWEST_CHATS), OTHERS_AT_ONCE);
      appLog.info('history', 'local bulk load', { chats: ordered.length });
    } catch (error) {
      appLog.warn('history', 'bulk load failed', error);
    }
  }

  async function loadChats(chatKeys: readonly string[], atOnce: number): Promise<void> {
    const next = chatKeys.values();
    const readers = Array.from({ length: atOnce }, async () => {
      for (const chatKey of next) {
        if (!isShown) return;
        await load(chatKey).catch((error) => {
          appLog.warn('history', 'load failed', { chatKey, error });
        });
      }
    });
    await Promise.all(readers);
  }

  function load(chatKey: string): Promise<void> {
    const known = loads.get(chatKey);
    if (known) return known;
    const running = join(chatKey);
    loads.set(chatKey, running);
    // A file that is held now can be read later.
    running.catch(() => loads.delete(chatKey));
    return running;
  }

  /** Joins what is on the disk with what has come since the start. */
  async function join(chatKey: string): Promise<void> {
    const { read } = await opening;
    const list = await read(chatKey);
    if (deleted.has(chatKey)) return;
    const messages = list.filter(isMessage);
    const current = lists[chatKey] ?? [];
    const joined = mergeChatLists(current, messages, { isOwnCopy: true });
    if (isSameList(joined, list)) stored.set(chatKey, joined);
    if (joined === current || joined.length === 0) return;
    if (isShown) shown.show(chatKey, joined);
    else lists = { ...lists, [chatKey]: joined };
  }

  function writeSoon(chatKey: string): void {
    let start = () => {};
    const isDue = new Promise<void>((resolve) => {
      start = resolve;
    });
    waiting.set(chatKey, start);
    const timer = setTimeout(start, HISTORY_WRITE_DELAY_MS);
    const written = isDue.then(() => {
      clearTimeout(timer);
      waiting.delete(chatKey);
      return write(chatKey);
    });
    note(written);
  }

  function note(write: Promise<boolean>): void {
    writes.add(write);
    void write.finally(() => writes.delete(write));
  }

  /** Writes a chat as it is now; false when that fails, and the next write of any chat tries again. */
  async function write(chatKey: string): Promise<boolean> {
    let list: Messages | undefined;
    try {
      // What can't be read now must not be replaced either.
      await load(chatKey);
      list = lists[chatKey];
      if (!list || list === stored.get(chatKey)) return true;
      stored.set(chatKey, list);
      const answer = await getBridge().historyPut?.(account, chatKey, list);
      if (answer?.ok === false) throw new Error(answer.error);
      undeleted.delete(chatKey);
      return true;
    } catch (error) {
      appLog.warn('history', 'save failed', { chatKey, error });
      if (stored.get(chatKey) === list) stored.delete(chatKey);
      retryLater();
      return false;
    }
  }

  async function deleteFile(chatKey: string): Promise<boolean> {
    undeleted.delete(chatKey);
    try {
      const answer = await getBridge().historyDelete?.(account, chatKey);
      if (answer?.ok === false) throw new Error(answer.error);
      return true;
    } catch (error) {
      appLog.warn('history', 'delete failed', { chatKey, error });
      undeleted.add(chatKey);
      retryLater();
      return false;
    }
  }

  function retryLater(): void {
    clearTimeout(retry);
    // Once the lists are no longer shown, another history of the account may have newer ones.
    if (isShown) retry = setTimeout(writeChanged, RETRY_DELAY_MS);
  }

  /** Sees to it that every list that isn't on the disk gets there, also one that failed to. */
  function writeChanged(): void {
    if (!getBridge().historyPut) return;
    for (const [chatKey, list] of Object.entries(lists)) {
      const isOwn = chatKey.split('|').includes(account);
      const before = stored.get(chatKey);
      if (!isOwn || list === before) continue;
      if (!waiting.has(chatKey)) writeSoon(chatKey);
      // What the user has deleted must not come back after a crash.
      if (before && list.length < before.length) waiting.get(chatKey)?.();
    }
    for (const chatKey of undeleted) if (!lists[chatKey]) note(deleteFile(chatKey));
  }

  /** Writes without delay what waits. */
  async function flush(): Promise<void> {
    writeChanged();
    for (const start of [...waiting.values()]) start();
    await Promise.all(writes);
  }

  return {
    account,
    /** The chats that stand at the top of the list are loaded, or can't be. */
    newest: newest.catch(() => []),
    /** All chats are loaded, or can't be. */
    ready,

    /** Resolves when a chat is loaded, which then comes before all others. */
    load,

    /** Resolves when every stored chat is loaded, and fails if one can't be. */
    async loadEvery(): Promise<void> {
      const { chatKeys, isWhole } = await opening;
      if (!isWhole) throw new Error('the list of the stored chats was not read');
      await ready;
      for (const chatKey of chatKeys) await load(chatKey);
    },

    /** Takes note of changed lists. */
    follow(messages: MessageMap): void {
      lists = messages;
      writeChanged();
    },

    /** The user has deleted the chat. */
    deleteChat(chatKey: string): void {
      deleted.add(chatKey);
      loads.set(chatKey, Promise.resolve());
      stored.delete(chatKey);
      note(deleteFile(chatKey));
    },

    /** Whether everything that has changed until now has reached the disk. */
    async stored(): Promise<boolean> {
      writeChanged();
      const outcomes = await Promise.all(writes);
      return outcomes.every(Boolean);
    },

    flush,

    /** The lists are no longer shown; what they held is still written. */
    async leave(): Promise<void> {
      isShown = false;
      clearTimeout(retry);
      await flush();
    },
  };
}

interface StoredChats {
  /** False when nobody knows which chats there are. */
  isWhole: boolean;
  chatKeys: readonly string[];
  read(chatKey: string): Promise<unknown[]>;
}

async function openChats(account: string): Promise<StoredChats> {
  const { historyKeys, historyGet, historyGetAll } = getBridge();
  if (historyKeys && historyGet) {
    const read = (chatKey: string) => historyGet(account, chatKey);
    const answer = await historyKeys(account);
    if (!answer.ok) appLog.warn('history', 'bulk load failed', answer.error);
    return { isWhole: answer.ok, chatKeys: answer.ok ? answer.chatKeys : [], read };
  }
  const { ok, chats, error } = (await historyGetAll?.(account)) ?? { ok: true, chats: {} };
  if (!ok) throw new Error(error);
  const read = async (chatKey: string) => chats[chatKey] ?? [];
  return { isWhole: true, chatKeys: Object.keys(chats), read };
}

function isSameList(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((value, at) => value === b[at]);
}
