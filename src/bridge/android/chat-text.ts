import { createBreaks } from '../../common/breaks';
import { isRecord } from '../../common/record';
import type { ListChange } from '../history';

const PIECE_MESSAGES = 200;
const LIST_END = ']}';

/** What a chat's file says. */
export interface ChatText {
  chatKey: string | null;
  messages: unknown[];
  /** Something is missing or can't be read. What the end of a write cut off doesn't count. */
  isDamaged: boolean;
  /** Changes can be written behind it. */
  canGrow: boolean;
  /** How many messages and other changes follow the list already. */
  changes: number;
  /** What somebody has deleted still stands in the file. */
  holdsDeleted: boolean;
}

const EMPTY = { isDamaged: false, canGrow: false, changes: 0, holdsDeleted: false };

/**
 * A chat's file in pieces: a record with `key` and `messages`, a message a line, so that damage ends
 * with its line. Later changes follow as lines of their own.
 */
export function* chatPieces(chatKey: string, messages: readonly unknown[]): Generator<string> {
  let head = `{"key":${JSON.stringify(chatKey)},"messages":[\n`;
  for (let first = 0; first < messages.length; first += PIECE_MESSAGES) {
    const some = messages.slice(first, first + PIECE_MESSAGES);
    yield head + some.map((message) => JSON.stringify(message) ?? 'null').join(',\n');
    head = ',\n';
  }
  yield `${messages.length > 0 ? '' : head}\n${LIST_END}\n`;
}

/** One change as a line; null when it is so large that the file had better be written anew. */
export function changeLine({ messages }: ChatText, change: ListChange): string | null {
  const { at, remove, messages: added } = change;
  if (added.length > PIECE_MESSAGES) return null;
  return `${JSON.stringify({ count: messages.length, at, remove, messages: added })}\n`;
}

export function isDeletion({ remove, messages }: ListChange): boolean {
  return remove > messages.length || messages.some(isRetracted);
}

export async function parseChat(text: string): Promise<ChatText> {
  const lines = text.split('\n');
  const chatKey = keyIn(lines[0] ?? '');
  const record = chatKey === null ? parseRecord(text) : null;
  if (record && !record.isDamaged) return record;
  const end = lines.indexOf(LIST_END);
  const listEnd = end < 0 ? lines.length : end;
  const isDamaged = chatKey === null || end < 0;
  const chat: ChatText = { ...EMPTY, chatKey, messages: [], isDamaged, canGrow: true };
  const breaks = createBreaks();
  for (let first = 1; first < listEnd; first += PIECE_MESSAGES) {
    addMessages(chat, lines.slice(first, Math.min(first + PIECE_MESSAGES, listEnd)));
    await breaks();
  }
  const changes = lines.slice(listEnd + 1);
  if (changes.at(-1) === '') changes.pop();
  else chat.canGrow = false;
  for (const [position, line] of changes.entries()) {
    if (applyChange(chat, line)) continue;
    // Only the last change can have been cut off, and then nobody was told that it is kept.
    chat.canGrow = false;
    chat.isDamaged ||= position < changes.length - 1;
  }
  return chat;
}

/** A file that isn't in lines. */
function parseRecord(text: string): ChatText {
  const record = parse(text);
  const { key, messages } = isRecord(record) ? record : {};
  const chatKey = typeof key === 'string' ? key : null;
  const isList = Array.isArray(messages);
  return { ...EMPTY, chatKey, messages: isList ? messages : [], isDamaged: !isList };
}

function addMessages(chat: ChatText, lines: string[]): void {
  const all = parse(`[${lines.join('\n').replace(/,$/, '')}]`);
  if (Array.isArray(all)) {
    chat.messages.push(...all);
    return;
  }
  chat.isDamaged = true;
  for (const line of lines) {
    const message = parse(line.replace(/,$/, ''));
    if (message !== undefined) chat.messages.push(message);
  }
}

function applyChange(chat: ChatText, line: string): boolean {
  const change = parse(line);
  if (!isRecord(change) || !Array.isArray(change.messages)) return false;
  const { count, at, remove, messages } = change;
  chat.changes += Math.max(1, messages.length);
  chat.holdsDeleted ||= isDeletion({ at: Number(at), remove: Number(remove), messages });
  const isInPlace = count === chat.messages.length;
  // Where something is lost, the places are wrong, and a message twice is better than none.
  if (isInPlace) chat.messages.splice(Number(at), Number(remove), ...messages);
  else chat.messages.push(...messages);
  return true;
}

function isRetracted(message: unknown): boolean {
  return isRecord(message) && message.retracted === true;
}

function keyIn(firstLine: string): string | null {
  const key = /^\{"key":("(?:[^"\\]|\\.)*"),"messages":\[$/.exec(firstLine)?.[1];
  const chatKey = key && parse(key);
  return typeof chatKey === 'string' ? chatKey : null;
}

/** Undefined for what isn't JSON. */
function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
