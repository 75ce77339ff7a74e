import { readFile } from 'node:fs/promises';
import { createPauses } from './pauses';
import { hasCode, isHeld, patiently } from './replace-file';

const NEWLINE = 0x0a;
const SPACE = 0x20;
const QUOTE = 0x22;
const COMMA = 0x2c;
const COLON = 0x3a;
const OPEN_LIST = 0x5b;
const BACKSLASH = 0x5c;
const CLOSE_LIST = 0x5d;
const OPEN_RECORD = 0x7b;
const CLOSE_RECORD = 0x7d;
const LIST_NAME = '"messages"';

/**
 * Where each message stands in its chat's file. With it one message is changed by copying the
 * others, which are never parsed.
 */
export interface ChatIndex {
  count: number;
  /** First byte of each message. The arrays have room to grow, so only `count` of them matter. */
  starts: Uint32Array;
  /** The byte after each message. */
  ends: Uint32Array;
  /** Messages in front of which something unreadable was left out. */
  gaps: Set<number>;
  /** Of the whole file; another size means another file. */
  size: number;
  /** Something in the file can't be read; the file must be kept when it is replaced. */
  damaged: boolean;
}

export function emptyIndex(size = 0, damaged = false): ChatIndex {
  const [starts, ends] = [new Uint32Array(0), new Uint32Array(0)];
  return { count: 0, starts, ends, gaps: new Set(), size, damaged };
}

export function addMessage(index: ChatIndex, start: number, end: number): void {
  makeRoom(index, 1);
  index.starts[index.count] = start;
  index.ends[index.count] = end;
  index.count++;
}

/** Adds messages of another file, which stand `shift` bytes further on in this one. */
export function addMessages(
  index: ChatIndex,
  from: ChatIndex,
  first: number,
  next: number,
  shift: number,
): void {
  makeRoom(index, next - first);
  index.starts.set(from.starts.subarray(first, next), index.count);
  index.ends.set(from.ends.subarray(first, next), index.count);
  const last = index.count + next - first;
  if (shift !== 0) {
    for (let at = index.count; at < last; at++) {
      index.starts[at] = (index.starts[at] ?? 0) + shift;
      index.ends[at] = (index.ends[at] ?? 0) + shift;
    }
  }
  index.count = last;
}

/** Notes that something unreadable stood behind the last message. */
export function leaveOut(index: ChatIndex): void {
  index.gaps.add(index.count);
  index.damaged = true;
}

/**
 * The index of a chat's file, or null when there is no file. What is damaged is left out. Fails while
 * another program holds the file.
 */
export async function indexChat(path: string): Promise<ChatIndex | null> {
  let bytes: Buffer;
  try {
    bytes = await patiently(() => readFile(path));
  } catch (error) {
    if (isHeld(error)) throw error;
    return hasCode(error, 'ENOENT') ? null : emptyIndex(0, true);
  }
  const index = emptyIndex(bytes.length);
  const list = findList(bytes);
  // This version writes a message a line, so damage ends with the line it is in, be it the first.
  const start = list < 0 ? bytes.indexOf(NEWLINE) : list + 1;
  const isInLines = bytes[start] === NEWLINE && bytes[start + 1] !== SPACE;
  if (list < 0) index.damaged = true;
  if (list < 0 && !isInLines) return index;
  const pauses = createPauses();
  let at = skipSpace(bytes, start);
  while (at < bytes.length && bytes[at] !== CLOSE_LIST) {
    if (pauses.due()) await pauses.take();
    const line = isInLines ? bytes.indexOf(NEWLINE, at) : -1;
    const limit = line < 0 ? bytes.length : line;
    const end = valueEnd(bytes, at, limit);
    if (end >= 0) addMessage(index, at, end);
    const after = end >= 0 ? skipSpace(bytes, end) : limit;
    // What follows a message in its own line is damage, also when it looks like the list's end.
    const isSeparated = isInLines
      ? (bytes[after] === COMMA && after + 1 === limit) ||
        (bytes[after] === CLOSE_LIST && after > limit)
      : bytes[after] === COMMA || bytes[after] === CLOSE_LIST;
    // A write that was cut off ends the file within a line, and leaves nothing worth keeping.
    if (isInLines && !isSeparated && after >= bytes.length) return index;
    if (!isSeparated) leaveOut(index);
    at = skipSpace(bytes, !isSeparated ? limit : bytes[after] === COMMA ? after + 1 : after);
  }
  const behind = bytes[skipSpace(bytes, at + 1)];
  if (behind !== CLOSE_RECORD && behind !== COMMA) index.damaged = true;
  return index;
}

function makeRoom(index: ChatIndex, more: number): void {
  const needed = index.count + more;
  if (needed <= index.starts.length) return;
  // Plain arrays of this length would stop the event thread for longer than the write itself.
  const room = Math.ceil(needed * 1.5) + 16;
  for (const name of ['starts', 'ends'] as const) {
    const places = new Uint32Array(room);
    places.set(index[name].subarray(0, index.count));
    index[name] = places;
  }
}

/** The place of the message list's opening bracket, or -1. */
function findList(bytes: Buffer): number {
  let at = skipSpace(bytes, 0);
  if (bytes[at] !== OPEN_RECORD) return -1;
  do {
    at = skipSpace(bytes, at + 1);
    const nameEnd = valueEnd(bytes, at, bytes.length);
    if (nameEnd < 0) return -1;
    const colon = skipSpace(bytes, nameEnd);
    if (bytes[colon] !== COLON) return -1;
    const value = skipSpace(bytes, colon + 1);
    if (bytes.toString('latin1', at, nameEnd) === LIST_NAME) {
      return bytes[value] === OPEN_LIST ? value : -1;
    }
    at = valueEnd(bytes, value, bytes.length);
    if (at < 0) return -1;
    at = skipSpace(bytes, at);
  } while (bytes[at] === COMMA);
  return -1;
}

/** The byte after the value that begins at a place, or -1 when it isn't whole. */
function valueEnd(bytes: Buffer, start: number, limit: number): number {
  let depth = 0;
  for (let at = start; at < limit; at++) {
    const byte = bytes[at];
    if (byte === QUOTE) {
      at = closingQuote(bytes, at + 1, limit);
      if (at < 0) return -1;
      if (depth === 0) return at + 1;
    } else if (byte === OPEN_RECORD || byte === OPEN_LIST) {
      depth++;
    } else if (byte === CLOSE_RECORD || byte === CLOSE_LIST) {
      if (depth === 0) return at;
      depth--;
      if (depth === 0) return at + 1;
    } else if (depth === 0) {
      if (byte === COMMA) return at;
      if (byte !== undefined && byte < SPACE && !isSpace(byte)) return -1;
    }
  }
  // A number may be the last thing in its line.
  return depth === 0 && bytes[limit] === NEWLINE ? limit : -1;
}

function closingQuote(bytes: Buffer, start: number, limit: number): number {
  for (let at = start; at < limit; at++) {
    const byte = bytes[at] ?? 0;
    if (byte === QUOTE) return at;
    if (byte === BACKSLASH) at++;
    // No JSON text holds a bare control character; a lost sector is full of them.
    else if (byte < SPACE) return -1;
  }
  return -1;
}

function skipSpace(bytes: Buffer, start: number): number {
  let at = start;
  while (isSpace(bytes[at])) at++;
  return at;
}

function isSpace(byte: number | undefined): boolean {
  return byte === SPACE || byte === NEWLINE || byte === 0x0d || byte === 0x09;
}
