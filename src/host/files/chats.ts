import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createQueues } from '../../common/queues';
import { appendToChat, dropUnreadable, type ListChange, readPiece, writeChat } from './chat-file';
import { type ChatIndex, emptyIndex, indexChat } from './chat-index';
import { flushFolder, hasCode, patiently, removeAsides, setAside } from './replace-file';

/** Some messages of a list, in order. */
export interface Piece {
  state: string;
  /** A JSON array. */
  json: Buffer;
  /** Where the next piece begins; null behind the last one. */
  next: number | null;
}

interface Chat {
  index: ChatIndex;
  /** Names the list as it is now; changes with every write. */
  state: string;
  /** The page has seen or written this list, so replacing it loses nothing. */
  isKnown: boolean;
}

/** The stored message lists by path. Jobs on one of them run in the order of the calls. */
export function createChats(log: (text: string) => void) {
  const chats = new Map<string, Chat>();
  /** How long the known lists were when a job on them failed. */
  const sizesBefore = new Map<string, number>();
  const queues = createQueues();

  async function openChat(path: string): Promise<Chat> {
    const known = chats.get(path);
    if (known) return known;
    const index = await indexChat(path);
    const isKnown = index === null || index.size === sizesBefore.get(path);
    const chat = { index: index ?? emptyIndex(), state: randomUUID(), isKnown };
    sizesBefore.delete(path);
    chats.set(path, chat);
    return chat;
  }

  /** After a failure the file is read again. As long as it is the old one, the page still knows it. */
  function run<Result>(path: string, job: () => Promise<Result>): Promise<Result> {
    return queues.run(path, async () => {
      try {
        return await job();
      } catch (error) {
        const chat = chats.get(path);
        if (chat?.isKnown) sizesBefore.set(path, chat.index.size);
        chats.delete(path);
        throw error;
      }
    });
  }

  return {
    /** A piece of the list from `first` on. In doubt every message is parsed, and bad ones dropped. */
    read(path: string, first: number, isDoubtful: boolean): Promise<Piece> {
      return run(path, async () => {
        const chat = await openChat(path);
        if (isDoubtful) {
          chat.index = await dropUnreadable(path, chat.index);
          chat.state = randomUUID();
        }
        const { json, next } = await readPiece(path, chat.index, first);
        const isLast = next >= chat.index.count;
        if (isLast) chat.isKnown = true;
        return { state: chat.state, json, next: isLast ? null : next };
      });
    },

    /** Answers the new list's state, or null when the change was made for another list. */
    change(
      path: string,
      chatKey: string,
      change: ListChange,
      state: string | null,
    ): Promise<string | null> {
      return run(path, async () => {
        const chat = await openChat(path);
        if (state !== null && state !== chat.state) return null;
        if (chat.index.damaged || !chat.isKnown) {
          log(`history of ${chatKey} kept as ${await setAside(path)}`);
          chat.index = await writeChat(path, chatKey, chat.index, change);
        } else if (!(await appendToChat(path, chat.index, change))) {
          chat.index = await writeChat(path, chatKey, chat.index, change);
        }
        chat.isKnown = true;
        chat.state = randomUUID();
        return chat.state;
      });
    },

    remove(path: string): Promise<void> {
      return run(path, async () => {
        await patiently(() => rm(path, { force: true }));
        chats.delete(path);
        try {
          // Who clears a chat doesn't expect damaged copies of it to stay.
          await removeAsides(path);
          await flushFolder(dirname(path));
        } catch (error) {
          if (!hasCode(error, 'ENOENT')) throw error;
        }
      });
    },

    settled: queues.settled,
  };
}
