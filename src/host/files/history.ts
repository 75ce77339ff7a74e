/*
 * Answers the page's requests to list, read, replace, edit and delete chats, each stored as one
 * file. The handlers check values of unknown form and turn account and chat key into a path; the
 * work on the files is left to the shared chats object. A put and an edit both end in changeList,
 * and a read of everything joins the same pieces that historyRead hands out singly. Errors from
 * the files are logged and returned as answers with ok false.
 */
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import type { HostHandlers } from '../../common/bridge';
import { isRecord } from '../../common/record';
import type { ListChange } from './chat-file';
import { accountFolderName, chatFileName, listChatKeys } from './chat-names';
import { createChats, type Piece } from './chats';
import { errorText, removeLeftovers } from './replace-file';

/** Runs beside the event thread. */
const pack = promisify(gzip);

export interface HistoryOptions {
  /** The application's data folder of this user; the history stands in "history" below it. */
  folder: string;
  /** Writes a line under "[main]". */
  log: (text: string) => void;
}

type HistoryHandlers = HostHandlers<
  'historyGetAll' | 'historyPut' | 'historyDelete' | 'historyKeys' | 'historyRead' | 'historyEdit'
>;

/** One folder per account, one file per chat with its whole message list. */
export function createHistory({ folder, log }: HistoryOptions) {
  const chats = createChats(log);
  /** New messages that come in parts, until the last part is there. */
  const arriving = new Map<string, unknown[]>();

  const handlers: HistoryHandlers = {
    async historyGetAll(accountBare) {
      const account = readAccount(accountBare);
      if (!account) return { ok: false, chats: {} };
      try {
        const chatKeys = await listChats(account);
        // The lists are read side by side. One that fails comes back empty from readList, so it
        // does not spoil the answer for the other chats.
        const lists = chatKeys.map(async (key) => [key, await readList(account, key)] as const);
        return { ok: true, chats: Object.fromEntries(await Promise.all(lists)) };
      } catch (error) {
        return { ...failure('get-all', account, error), chats: {} };
      }
    },

    async historyPut(accountBare, chatKey, messages) {
      // Anything but an array counts as an empty list, so such a put empties the chat.
      const list = Array.isArray(messages) ? messages : [];
      // Removing Infinity from place 0 replaces the whole list, however long it is. A put has not
      // read the list before, so it passes null where an edit names its state.
      const change = { at: 0, remove: Infinity, messages: list };
      const answer = await changeList(accountBare, chatKey, change, null);
      return answer.ok ? { ok: true } : answer;
    },

    async historyDelete(accountBare, chatKey) {
      const path = chatPath(accountBare, chatKey);
      if (!path) return { ok: false, error: 'bad payload' };
      try {
        await chats.remove(path);
        return { ok: true };
      } catch (error) {
        return failure('delete', chatKey, error);
      }
    },

    async historyKeys(accountBare) {
      const account = readAccount(accountBare);
      if (!account) return { ok: false, error: 'bad account' };
      try {
        return { ok: true, chatKeys: await listChats(account) };
      } catch (error) {
        return failure('get-all', account, error);
      }
    },

    async historyRead(accountBare, chatKey, first, isDoubtful) {
      const path = chatPath(accountBare, chatKey);
      if (!path || !isCount(first)) return { ok: false, error: 'bad payload' };
      try {
        // Only a real true sets the flag; other values from the page count as false.
        const { json, ...piece } = await chats.read(path, first, isDoubtful === true);
        // Level 1 is the fastest that gzip offers, at the price of a somewhat larger answer.
        return { ok: true, ...piece, messages: new Uint8Array(await pack(json, { level: 1 })) };
      } catch (error) {
        return failure('read', chatKey, error);
      }
    },

    async historyEdit(accountBare, chatKey, edit) {
      const path = chatPath(accountBare, chatKey);
      const part = readEdit(edit);
      if (!path || !part) return { ok: false, error: 'bad payload' };
      // Part 0 starts afresh and drops what an unfinished edit of this chat left behind. A later
      // part with nothing before it is refused.
      const messages = part.part === 0 ? [] : arriving.get(path);
      if (!messages) return { ok: false, error: 'part missing' };
      for (const message of part.messages) messages.push(message);
      arriving.set(path, messages);
      // Of three parts, 0 and 1 end here with an empty state; part 2 goes on and changes the file.
      if (part.part < part.parts - 1) return { ok: true, state: '' };
      // Forgotten before the change runs, so after a failure the page has to begin again with part
      // 0.
      arriving.delete(path);
      // The messages come from all parts, but place, number to remove and state are those of the
      // last part.
      return changeList(accountBare, chatKey, { ...part, messages }, part.state);
    },
  };

  async function changeList(
    accountBare: unknown,
    chatKey: unknown,
    change: ListChange,
    state: string | null,
  ): Promise<{ ok: true; state: string } | { ok: false; error: string }> {
    const path = chatPath(accountBare, chatKey);
    if (!path) return { ok: false, error: 'bad payload' };
    try {
      const changed = await chats.change(path, String(chatKey), change, state);
      // Without a new state nothing was changed, because the list is no longer the one that the
      // edit was made for.
      return changed ? { ok: true, state: changed } : { ok: false, error: 'list changed' };
    } catch (error) {
      return failure('put', chatKey, error);
    }
  }

  function failure(job: string, subject: unknown, error: unknown) {
    log(`history ${job} FAIL ${subject}: ${errorText(error)}`);
    return { ok: false, error: errorText(error) } as const;
  }

  // Null stands for a bad account or key, which callers answer with "bad payload" before they
  // touch any file.
  function chatPath(accountBare: unknown, chatKey: unknown): string | null {
    const account = readAccount(accountBare);
    if (!account || typeof chatKey !== 'string' || !chatKey) return null;
    try {
      return join(accountFolder(account), chatFileName(chatKey));
    } catch {
      // Half an emoji has no place in an address, nor in a file name.
      return null;
    }
  }

  function accountFolder(account: string): string {
    return join(folder, 'history', accountFolderName(account));
  }

  async function listChats(account: string): Promise<string[]> {
    // A chat whose first write is under way has no file yet.
    await chats.settled();
    await removeLeftovers(accountFolder(account));
    const chatKeys = await listChatKeys(accountFolder(account), (name, error) => {
      log(`history file skipped ${name}: ${errorText(error)}`);
    });
    log(`history get-all account=${account} chats=${chatKeys.length}`);
    return chatKeys;
  }

  /** What can't be read at all counts as empty here; the file itself is kept. */
  async function readList(account: string, chatKey: string): Promise<unknown[]> {
    const read = (first: number, isDoubtful: boolean) =>
      chats.read(join(accountFolder(account), chatFileName(chatKey)), first, isDoubtful);
    try {
      // When a piece can't be read or parsed, the whole list is read again from the start, this
      // time with the flag set for the first piece. Nothing from the failed pass is kept, so no
      // message appears twice.
      return await joinPieces((first) => read(first, false)).catch(() =>
        joinPieces((first) => read(first, first === 0)),
      );
    } catch (error) {
      // Called for its log line only; its answer is dropped.
      failure('read', chatKey, error);
      return [];
    }
  }

  return {
    handlers,
    /** Ends when everything that was asked for until now is on the disk. */
    settled: chats.settled,
  };
}

async function joinPieces(read: (first: number) => Promise<Piece>): Promise<unknown[]> {
  const list: unknown[] = [];
  // Each piece tells where the next one begins: if it answers 500, the following read starts at
  // 500. Null ends the list.
  for (let first: number | null = 0; first !== null; ) {
    const { json, next }: Piece = await read(first);
    for (const message of JSON.parse(json.toString())) list.push(message);
    first = next;
  }
  return list;
}

/**
 * What is not a string becomes '', just like a blank one, and callers refuse both with one check.
 */
function readAccount(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/**
 * Returns null unless every field has the right form. The messages come as JSON text, and a state
 * may be null but not missing.
 */
function readEdit(value: unknown) {
  if (!isRecord(value) || typeof value.messages !== 'string') return null;
  const { state, at, remove, part, parts } = value;
  const messages = parseList(value.messages);
  if (!messages || (state !== null && typeof state !== 'string')) return null;
  if (!isCount(at) || !isCount(remove) || !isCount(part) || !isCount(parts)) return null;
  return { state, at, remove, part, parts, messages };
}

/**
 * Null covers both broken JSON and JSON that is no list, such as '{}'.
 */
function parseList(text: string): unknown[] | null {
  try {
    const list: unknown = JSON.parse(text);
    return Array.isArray(list) ? list : null;
  } catch {
    return null;
  }
}

/**
 * Rules out fractions, negative numbers, NaN and Infinity, so an edit from the page can't use the
 * unlimited removal that a put does.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
