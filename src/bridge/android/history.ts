import type { Failure, PlatformBridge } from '../../common/bridge';
import { createQueues } from '../../common/queues';
import { changeOf, type HistoryMembers, listName } from '../history';
import { accountFolder, chatKeyIn, chatStem } from './chat-names';
import { type ChatText, changeLine, chatPieces, isDeletion, parseChat } from './chat-text';
import type { PhoneFiles } from './files';

const CURRENT = '.json';
const NEXT = '.new';
const BEFORE = '.old';
/** Nothing here can flush a file, but by then the system has written it. */
const ON_DISK_AFTER_MS = 120_000;
/** So many changes may always follow a list; more of them only where it is long. */
const FREE_CHANGES = 100;

interface Chat extends ChatText {
  /** Of the file, in bytes. */
  size: number;
  /** When the list at its head was written, or at the start what the file says. */
  writtenAt: number;
  /** The page hasn't read this list, so the file must outlast its replacement. */
  isUnseen: boolean;
}

type AndroidHistory = HistoryMembers & Pick<PlatformBridge, 'historyKeys'>;

/**
 * One file per chat in the application's own storage. Changes are written behind the list, so they
 * cost the same in a chat of any length.
 *
 * A file is replaced in steps, and after each of them one of three names holds a whole list: the next
 * file is written beside the current one, which then makes room and stays until the system must have
 * put the new one on the disk.
 */
export function createAndroidHistory(
  files: PhoneFiles,
  report: (text: string, details: object) => void,
): AndroidHistory {
  /** The lists as they stand in the files. */
  const stored = new Map<string, Chat>();
  /** Chats with other files beside the current one, which nobody needs any more. */
  const untidy = new Set<string>();
  const queues = createQueues();

  /** Jobs on one chat run in the order of the calls. */
  function inTurn<Result>(
    account: string,
    chatKey: string,
    job: (path: string) => Promise<Result>,
  ): Promise<Result> {
    return queues.run(listName(account, chatKey), async () => {
      if (!account.trim() || !chatKey) throw new Error('bad payload');
      return job(`${await accountFolder(account)}/${await chatStem(chatKey)}`);
    });
  }

  /** Reads a chat, and finishes what the phone's end has interrupted. */
  async function open(path: string): Promise<Chat> {
    const current = await readFile(path + CURRENT);
    if (current && !current.isDamaged) {
      if (untidy.delete(path)) await removeFiles(path + BEFORE, path + NEXT);
      return current;
    }
    for (const ending of current ? [BEFORE] : [NEXT, BEFORE]) {
      const other = await readFile(path + ending);
      const isBetter = !current || (other && other.messages.length > current.messages.length);
      if (!other || other.isDamaged || !isBetter) continue;
      if (current) await files.move(path + CURRENT, asideName(path));
      await files.move(path + ending, path + CURRENT);
      report('android chat restored', { ending });
      return other;
    }
    return current ?? { ...newChat, messages: [] };
  }

  async function readFile(name: string): Promise<Chat | null> {
    const text = await files.readText(name);
    if (text === null) return null;
    const { size, mtime: writtenAt } = await files.facts(name);
    return { ...(await parseChat(text)), size, writtenAt, isUnseen: true };
  }

  async function removeFiles(...names: string[]): Promise<void> {
    // They only take up room.
    for (const name of names) await files.remove(name).catch(() => undefined);
  }

  async function write(path: string, chatKey: string, messages: unknown[]): Promise<void> {
    const chat = stored.get(path) ?? (await open(path));
    stored.set(path, chat);
    const change = changeOf(chat.messages, messages);
    const canGrow = chat.canGrow && !chat.isDamaged && !chat.isUnseen;
    const isSame = change.remove === 0 && change.messages.length === 0;
    const holdsDeleted = chat.holdsDeleted || isDeletion(change);
    const isLong = chat.changes >= FREE_CHANGES + chat.messages.length / 2;
    // A list that may not be on the disk yet is no copy for the time in which the next isn't either.
    const mayGrow = !isLong && (isYoung(chat) || !holdsDeleted);
    if (canGrow && isSame && mayGrow) return;
    const line = canGrow && mayGrow ? changeLine(chat, change) : null;
    // Until this is done nobody knows how the file ends.
    chat.canGrow = false;
    if (line === null) {
      await replace(path, chatKey, chat, messages);
    } else {
      await append(path, chat, line);
      chat.changes += Math.max(1, change.messages.length);
      chat.holdsDeleted = holdsDeleted;
    }
    Object.assign(chat, { messages, canGrow: true });
  }

  /** What was deleted leaves the file as soon as its list can stay as a copy. */
  function cleanLater(account: string, chatKey: string, chat: Chat | undefined): void {
    if (!chat?.holdsDeleted) return;
    const clean = async (path: string) => {
      const { holdsDeleted, messages } = stored.get(path) ?? newChat;
      if (holdsDeleted) await write(path, chatKey, messages);
    };
    // What fails is tried again with the next change.
    const run = () => void inTurn(account, chatKey, clean).catch(() => undefined);
    setTimeout(run, Math.max(0, chat.writtenAt + ON_DISK_AFTER_MS - Date.now()));
  }

  async function append(path: string, chat: Chat, line: string): Promise<void> {
    const name = path + CURRENT;
    try {
      const size = chat.size + (await files.append(name, line));
      await files.checkSize(name, size);
      chat.size = size;
    } catch (error) {
      // A full disk mostly takes nothing at all. Then the next try needn't write the whole chat.
      const isAsBefore = files.checkSize(name, chat.size).then(() => true);
      chat.canGrow = await isAsBefore.catch(() => false);
      throw error;
    }
  }

  async function replace(path: string, chatKey: string, chat: Chat, messages: unknown[]) {
    let size = 0;
    try {
      for (const piece of chatPieces(chatKey, messages)) {
        const add = size === 0 ? files.begin : files.append;
        size += await add(path + NEXT, piece);
      }
      await files.checkSize(path + NEXT, size);
    } catch (error) {
      await removeFiles(path + NEXT);
      throw error;
    }
    const before = await makeRoom(path, chat);
    try {
      if (!(await files.move(path + NEXT, path + CURRENT))) throw new Error('new file is gone');
    } catch (error) {
      if (before) await files.move(before, path + CURRENT).catch(() => undefined);
      throw error;
    }
    const writtenAt = Date.now();
    const facts = { size, writtenAt, changes: 0, holdsDeleted: false };
    Object.assign(chat, { ...facts, isDamaged: false, isUnseen: false });
    setTimeout(() => {
      const isResting = chat.canGrow && chat.writtenAt === writtenAt;
      if (isResting && stored.get(path) === chat) void removeFiles(path + BEFORE);
    }, ON_DISK_AFTER_MS);
  }

  /** Answers the name under which the current file stays, or null when it needn't. */
  async function makeRoom(path: string, chat: Chat): Promise<string | null> {
    const mustStay = chat.isDamaged || (chat.isUnseen && chat.messages.length > 0);
    // Of two lists shortly after each other only the one before them is surely on the disk.
    if (!mustStay && isYoung(chat) && (await files.exists(path + BEFORE))) return null;
    const name = mustStay ? asideName(path) : path + BEFORE;
    const hasMoved = await files.move(path + CURRENT, name);
    if (hasMoved && mustStay) report('android chat kept aside', { isDamaged: chat.isDamaged });
    return hasMoved ? name : null;
  }

  async function listChats(account: string): Promise<string[]> {
    const folder = await accountFolder(account);
    const times = new Map((await files.list(folder)).map(({ name, mtime }) => [name, mtime]));
    const stems = [...times.keys()].flatMap(
      (name) => /^([^.]+)\.(?:json|new|old)$/.exec(name)?.[1] ?? [],
    );
    const chatKeys: string[] = [];
    for (const stem of new Set(stems)) {
      const path = `${folder}/${stem}`;
      const isOnDisk = Date.now() - (times.get(stem + CURRENT) ?? Infinity) > ON_DISK_AFTER_MS;
      if (isOnDisk && (times.has(stem + NEXT) || times.has(stem + BEFORE))) untidy.add(path);
      try {
        const chatKey = chatKeyIn(stem) ?? (await readKey(path));
        if (chatKey) chatKeys.push(chatKey);
      } catch (error) {
        report('android read chat failed', { name: stem, e: textOf(error) });
      }
    }
    return chatKeys;
  }

  async function readKey(path: string): Promise<string | null> {
    for (const ending of [CURRENT, NEXT, BEFORE]) {
      const chat = await readFile(path + ending);
      if (chat?.chatKey) return chat.chatKey;
    }
    return null;
  }

  function historyGet(account: string, chatKey: string): Promise<unknown[]> {
    return inTurn(account, chatKey, async (path) => {
      const chat = { ...(await open(path)), isUnseen: false };
      stored.set(path, chat);
      cleanLater(account, chatKey, chat);
      return [...chat.messages];
    });
  }

  return {
    historyGet,

    historyKeys: (account) =>
      answered(async () => ({ ok: true, chatKeys: await listChats(account) })),

    async historyGetAll(account) {
      const chats: [string, unknown[]][] = [];
      const answer = await answered(async () => {
        for (const chatKey of await listChats(account)) {
          try {
            chats.push([chatKey, await historyGet(account, chatKey)]);
          } catch (error) {
            report('android read chat failed', { name: chatKey, e: textOf(error) });
          }
        }
        return { ok: true };
      });
      return { ...answer, chats: Object.fromEntries(chats) };
    },

    historyPut(account, chatKey, messages) {
      const list = [...messages];
      return answered(async () => {
        await inTurn(account, chatKey, async (path) => {
          await write(path, chatKey, list);
          cleanLater(account, chatKey, stored.get(path));
        });
        return { ok: true };
      });
    },

    historyDelete: (account, chatKey) =>
      answered(async () => {
        await inTurn(account, chatKey, async (path) => {
          const folder = await accountFolder(account);
          const names = (await files.list(folder)).map(({ name }) => `${folder}/${name}`);
          // The current one last: while it is there, nothing older takes its place.
          const others = names.filter(
            (name) => name.startsWith(`${path}.`) && name !== path + CURRENT,
          );
          for (const name of [...others, path + CURRENT]) await files.remove(name);
          stored.delete(path);
        });
        return { ok: true };
      }),
  };
}

const newChat: Chat = {
  chatKey: null,
  messages: [],
  isDamaged: false,
  canGrow: false,
  changes: 0,
  holdsDeleted: false,
  size: 0,
  writtenAt: 0,
  isUnseen: false,
};

function isYoung({ writtenAt }: Chat): boolean {
  return Date.now() - writtenAt < ON_DISK_AFTER_MS;
}

async function answered<Answer extends { ok: true }>(
  job: () => Promise<Answer>,
): Promise<Answer | Failure> {
  try {
    return await job();
  } catch (error) {
    return { ok: false, error: textOf(error) };
  }
}

function asideName(path: string): string {
  return `${path}.aside-${new Date().toISOString().replaceAll(':', '-')}`;
}

function textOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
