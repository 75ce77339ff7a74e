import { type FileHandle, open } from 'node:fs/promises';
import { addMessage, addMessages, type ChatIndex, emptyIndex, leaveOut } from './chat-index';
import { createPauses } from './pauses';
import { patiently, replaceFile } from './replace-file';

const COPY_BYTES = 1 << 20;
const WRITE_BYTES = 1 << 17;
const PIECE_BYTES = 1 << 18;
const SEPARATOR = Buffer.from(',\n');
const LIST_END = Buffer.from('\n]}\n');
/** More messages at once are no everyday case, and would hold the event thread. */
const APPENDED_MESSAGES = 200;

/** The messages from `at` on, `remove` of them, give way to `messages`. */
export interface ListChange {
  at: number;
  remove: number;
  messages: readonly unknown[];
}

/**
 * Writes a chat's file with one change to the list of the old file, a message a line. Nothing is
 * held in memory as a whole, and no turn of the event thread is long.
 */
export async function writeChat(
  path: string,
  chatKey: string,
  old: ChatIndex,
  { at, remove, messages }: ListChange,
): Promise<ChatIndex> {
  const index = emptyIndex();
  const { count } = old;
  const end = Math.min(at + remove, count);
  await replaceFile(path, async (target) => {
    const output = createOutput(target, index);
    // Closed before the new file takes the name, which Windows refuses while the old one is open.
    const source = at > 0 || end < count ? await openIndexed(path, old) : null;
    try {
      output.add(Buffer.from(`{"key":${JSON.stringify(chatKey)},"messages":[\n`));
      if (source) await output.copy(source, old, 0, Math.min(at, count));
      const pauses = createPauses();
      for (const message of messages) {
        output.addMessage(Buffer.from(JSON.stringify(message) ?? 'null'));
        if (output.isFull() || pauses.due()) {
          await output.flush();
          await pauses.take();
        }
      }
      if (source) await output.copy(source, old, end, count);
      output.add(LIST_END);
      await output.flush();
      index.size = output.size();
    } finally {
      await source?.close();
    }
  });
  return index;
}

/**
 * Writes new messages over the end of a chat's file, which costs the same however long the chat is.
 * If the computer dies meanwhile, the last line is cut off and all others are whole. Answers false
 * when the file has to be written anew.
 */
export async function appendToChat(
  path: string,
  index: ChatIndex,
  { at, remove, messages }: ListChange,
): Promise<boolean> {
  const { count, size } = index;
  const listEnd = size - LIST_END.length;
  const isAppended = at === count && remove === 0 && messages.length <= APPENDED_MESSAGES;
  if (!isAppended || count === 0 || endOf(index, count - 1) !== listEnd) return false;
  const file = await openIndexed(path, index, 'r+');
  try {
    const oldEnd = Buffer.alloc(LIST_END.length);
    await readFully(file, oldEnd, listEnd);
    if (!oldEnd.equals(LIST_END)) return false;
    const lines = messages.map((message) => Buffer.from(JSON.stringify(message) ?? 'null'));
    const bytes = Buffer.concat([...lines.flatMap((line) => [SEPARATOR, line]), LIST_END]);
    try {
      await writeFully(file, bytes, listEnd);
      await file.datasync();
    } catch (error) {
      // Mostly the disk is full, and what was there before needs no new space.
      await writeFully(file, LIST_END, listEnd);
      await file.truncate(size);
      throw error;
    }
    let position = listEnd;
    for (const { length } of lines) {
      position += SEPARATOR.length;
      addMessage(index, position, position + length);
      position += length;
    }
    index.size = listEnd + bytes.length;
    return true;
  } finally {
    await file.close();
  }
}

/** Some messages from `first` on as a JSON array, and where the next piece begins. */
export async function readPiece(path: string, index: ChatIndex, first: number) {
  if (first >= index.count) return { json: Buffer.from('[]'), next: first };
  const start = index.starts[first] ?? 0;
  let next = first + 1;
  while (next < index.count && !index.gaps.has(next) && endOf(index, next) - start <= PIECE_BYTES) {
    next++;
  }
  const end = endOf(index, next - 1);
  const file = await openIndexed(path, index);
  try {
    const json = Buffer.allocUnsafe(end - start + 2);
    json.write('[');
    await readFully(file, json.subarray(1, -1), start);
    json.write(']', json.length - 1);
    return { json, next };
  } finally {
    await file.close();
  }
}

/** The index without the messages that look whole and still aren't JSON. */
export async function dropUnreadable(path: string, index: ChatIndex): Promise<ChatIndex> {
  const checked = emptyIndex(index.size, index.damaged);
  const file = await openIndexed(path, index);
  try {
    for (let position = 0; position < index.count; position++) {
      const start = index.starts[position] ?? 0;
      const end = endOf(index, position);
      const bytes = Buffer.allocUnsafe(end - start);
      await readFully(file, bytes, start);
      if (index.gaps.has(position)) leaveOut(checked);
      if (isJson(bytes)) addMessage(checked, start, end);
      else leaveOut(checked);
    }
  } finally {
    await file.close();
  }
  return checked;
}

function endOf(index: ChatIndex, position: number): number {
  return index.ends[position] ?? 0;
}

function createOutput(target: FileHandle, index: ChatIndex) {
  let position = 0;
  let waiting: Buffer[] = [];
  let waitingBytes = 0;

  function add(bytes: Buffer): void {
    waiting.push(bytes);
    waitingBytes += bytes.length;
    position += bytes.length;
  }

  function separate(): void {
    if (index.count > 0) add(SEPARATOR);
  }

  async function flush(): Promise<void> {
    const bytes = Buffer.concat(waiting);
    waiting = [];
    waitingBytes = 0;
    await target.writeFile(bytes);
  }

  return {
    add,
    flush,
    size: () => position,
    isFull: () => waitingBytes > WRITE_BYTES,

    addMessage(bytes: Buffer): void {
      separate();
      addMessage(index, position, position + bytes.length);
      add(bytes);
    },

    /** Copies messages of the old file as they are, with what separates them. */
    async copy(source: FileHandle, old: ChatIndex, from: number, to: number): Promise<void> {
      let first = from;
      while (first < to) {
        let next = first + 1;
        while (next < to && !old.gaps.has(next)) next++;
        separate();
        const start = old.starts[first] ?? 0;
        const end = endOf(old, next - 1);
        addMessages(index, old, first, next, position - start);
        await flush();
        await copyBytes(source, target, start, end);
        position += end - start;
        first = next;
      }
    },
  };
}

async function copyBytes(source: FileHandle, target: FileHandle, start: number, end: number) {
  const buffer = Buffer.allocUnsafe(Math.min(COPY_BYTES, end - start));
  for (let at = start; at < end; at += buffer.length) {
    const part = buffer.subarray(0, Math.min(buffer.length, end - at));
    await readFully(source, part, at);
    await target.writeFile(part);
  }
}

/** Opens the file that the index was made from. Nobody else writes there, but people move files. */
async function openIndexed(path: string, index: ChatIndex, flags = 'r'): Promise<FileHandle> {
  const file = await patiently(() => open(path, flags));
  const { size } = await file.stat();
  if (size === index.size) return file;
  await file.close();
  throw new Error('chat file was changed by someone else');
}

async function readFully(file: FileHandle, bytes: Buffer, position: number): Promise<void> {
  let done = 0;
  while (done < bytes.length) {
    const { bytesRead } = await file.read(bytes, done, bytes.length - done, position + done);
    if (bytesRead === 0) throw new Error('chat file ended early');
    done += bytesRead;
  }
}

async function writeFully(file: FileHandle, bytes: Buffer, position: number): Promise<void> {
  let done = 0;
  while (done < bytes.length) {
    done += (await file.write(bytes, done, bytes.length - done, position + done)).bytesWritten;
  }
}

function isJson(bytes: Buffer): boolean {
  try {
    JSON.parse(bytes.toString());
    return true;
  } catch {
    return false;
  }
}
