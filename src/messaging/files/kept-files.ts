import { perAccount } from '../../chats/account';
import { bytesToHex } from '../../common/bytes';
import type { BareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { appLog } from '../../platform/log';
import { CHAT_DIGITS, type KeptRoom, keptRoom } from './kept-room';

/** Chromium takes new memory for each buffer that is larger than 960 KB, which costs most of all. */
const PIECE_BYTES = 768 * 1024;
/** The last piece: how long the file is. Its own time says when the file was last used. */
const END = 'end';
const LINK_DIGITS = 32;

/**
 * A message's file, sealed as the server has it. Servers drop files after some days, so what was sent
 * or opened here stays here, and goes with its message. Nothing of this fails: what can't be kept is
 * fetched again.
 */
export interface KeptFile {
  /** How long the file is, null unless all of it is here; 0 where a crash has taken the number. */
  size(): Promise<number | null>;
  /** What is here, from the file's beginning. */
  read(): AsyncGenerator<Uint8Array<ArrayBuffer>>;
  /** Takes what follows. */
  take(bytes: Uint8Array): Promise<void>;
  /** Nothing more comes now. `isWhole`: the seal has proved right. Resolves when all of it is written. */
  end(isWhole: boolean): Promise<void>;
  /** false when it is still there. */
  remove(): Promise<boolean>;
}

/** What must not be cut off by the end of the page. */
const queues = createQueues();
/** When files were deleted, by the beginning of their names: what still comes of them isn't kept. */
const forgottenAt = perAccount(() => new Map<string, number>());

/** Null where this build keeps no files. */
export async function openKeptFile(chat: BareJid, link: string): Promise<KeptFile | null> {
  const room = keptRoom();
  const forgotten = forgottenAt();
  const openedAt = performance.now();
  if (!room) return null;
  const [chatPart, name] = await nameOf(chat, link);
  const isForgotten = () =>
    [chatPart, name].some((start) => (forgotten.get(start) ?? 0) > openedAt);
  return createKeptFile(room, name, isForgotten);
}

/** Keeps what has just been uploaded. */
export function keepSentFile(chat: BareJid, link: string, sealed: Blob): void {
  void queues.run(link, async () => {
    const kept = await openKeptFile(chat, link);
    for (let start = 0; kept && start < sealed.size; start += PIECE_BYTES) {
      const piece = await sealed.slice(start, start + PIECE_BYTES).arrayBuffer();
      await kept.take(new Uint8Array(piece));
    }
    await kept?.end(true);
  });
}

/** A message with this file is gone from the chat, or all of them. */
export async function forgetKeptFiles(chat: BareJid, link?: string): Promise<void> {
  const room = keptRoom();
  const forgotten = forgottenAt();
  if (!room) return;
  await queues.run('forget', async () => {
    const [chatPart, name] = await nameOf(chat, link ?? '');
    const start = link ? name : chatPart;
    forgotten.set(start, performance.now());
    await room.forget(start);
  });
}

/** Before the end: resolves when what was sent is kept, and what was deleted is gone. */
export const keptFilesSettled = queues.settled;

function createKeptFile(room: KeptRoom, name: string, isForgotten: () => boolean): KeptFile {
  let held = new Uint8Array(0);
  let length = 0;
  let pieces = 0;
  let bytes = 0;
  let isOver = false;
  let writing = Promise.resolve();

  async function write(end: string | number, piece: Uint8Array<ArrayBuffer>): Promise<void> {
    if (!isOver) isOver = isForgotten() || !(await room.write(`${name}.${end}`, piece));
  }

  /** One piece is written while the next ones come in. */
  async function writeHeld(): Promise<void> {
    await writing;
    writing = write(pieces, held.slice(0, length));
    pieces++;
    length = 0;
  }

  return {
    async size() {
      const end = await room.read(`${name}.${END}`);
      if (!end) return null;
      room.touch(`${name}.${END}`, end);
      return Number(new TextDecoder().decode(end)) || 0;
    },

    async *read() {
      for (;;) {
        const piece = await room.read(`${name}.${pieces}`);
        if (!piece) return;
        pieces++;
        bytes += piece.length;
        yield piece;
      }
    },

    async take(taken) {
      bytes += taken.length;
      // Most files are only read.
      if (held.length === 0) held = new Uint8Array(PIECE_BYTES);
      for (let at = 0; at < taken.length && !isOver; ) {
        const part = taken.subarray(at, at + held.length - length);
        held.set(part, length);
        length += part.length;
        at += part.length;
        if (length === held.length) await writeHeld();
      }
    },

    end: (isWhole) =>
      queues.run(name, async () => {
        if (length > 0) await writeHeld();
        await writing;
        if (isWhole) await write(END, new TextEncoder().encode(String(bytes)));
      }),

    async remove() {
      try {
        await room.forget(name);
        return true;
      } catch (error) {
        appLog.warn('upload', 'kept file not removed', error);
        return false;
      }
    },
  };
}

/** Nothing in it tells of the chat or the file to whoever doesn't know them. */
async function nameOf(chat: BareJid, link: string): Promise<[chatPart: string, whole: string]> {
  const chatPart = (await digest(chat)).slice(0, CHAT_DIGITS);
  return [chatPart, chatPart + (await digest(link)).slice(0, LINK_DIGITS)];
}

async function digest(text: string): Promise<string> {
  const hash = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return bytesToHex(new Uint8Array(hash));
}
