import { compareMessages } from './conversation';
import type { ChatMessage, MessageMap } from './types';

type Messages = readonly ChatMessage[];

interface IndexedMessage {
  readonly chat: string;
  readonly message: ChatMessage;
}

/**
 * Finds messages by id without walking through lists, however many are loaded. The lists stay the
 * truth: whatever changed them, the index compares them by identity before it answers.
 */
export interface MessageIndex {
  /** The chat's messages that anyone may name by this id, in their order. */
  find(messages: MessageMap, chat: string, id: string): ChatMessage[];
  /** The own messages that anyone may name by this id, in every chat. */
  findOwn(messages: MessageMap, id: string): IndexedMessage[];
  /** The chat's own messages that nobody has seen yet. */
  notDisplayed(messages: MessageMap, chat: string): ChatMessage[];
  /** Takes in what has changed, so that the next question needn't. */
  catchUp(messages: MessageMap): void;
}

export function createMessageIndex(): MessageIndex {
  let known: MessageMap = {};
  const lists = new Map<string, Messages>();
  const byId = new Map<string, IndexedMessage | IndexedMessage[]>();
  const notDisplayed = new Map<string, Set<IndexedMessage>>();

  function catchUp(messages: MessageMap): void {
    if (messages === known) return;
    for (const [chat, list] of lists) {
      if (messages[chat] !== list) follow(chat, list, messages[chat] ?? []);
    }
    for (const [chat, list] of Object.entries(messages)) {
      if (!lists.has(chat)) follow(chat, [], list);
    }
    known = messages;
  }

  /** One change leaves most of a list as it was, and comparing is much cheaper than indexing. */
  function follow(chat: string, before: Messages, after: Messages): void {
    const start = firstDifference(before, after);
    const shared = sharedEnd(before, after, start);
    const gone = before.slice(start, before.length - shared);
    const come = after.slice(start, after.length - shared);
    const isReplaced = gone.length === come.length;
    gone.forEach((message, at) => {
      if (!isReplaced || message !== come[at]) drop(chat, message);
    });
    come.forEach((message, at) => {
      if (!isReplaced || message !== gone[at]) add({ chat, message });
    });
    if (after.length > 0) lists.set(chat, after);
    else lists.delete(chat);
  }

  function add(entry: IndexedMessage): void {
    visitIds(entry.message, (id) => {
      const slot = byId.get(id);
      byId.set(id, slot ? [...entriesOf(slot), entry] : entry);
    });
    const { chat, message } = entry;
    if (!message.mine || message.receipt === 'displayed') return;
    const waiting = notDisplayed.get(chat) ?? new Set();
    notDisplayed.set(chat, waiting.add(entry));
  }

  function drop(chat: string, message: ChatMessage): void {
    const entry = entriesOf(byId.get(message.id)).find((other) => other.message === message);
    if (!entry) return;
    visitIds(message, (id) => {
      const rest = entriesOf(byId.get(id)).filter((other) => other !== entry);
      const [only] = rest;
      if (!only) byId.delete(id);
      else byId.set(id, rest.length === 1 ? only : rest);
    });
    notDisplayed.get(chat)?.delete(entry);
  }

  return {
    catchUp,

    find(messages, chat, id) {
      catchUp(messages);
      return entriesOf(byId.get(id))
        .filter((entry) => entry.chat === chat)
        .map((entry) => entry.message)
        .sort(compareMessages);
    },

    findOwn(messages, id) {
      catchUp(messages);
      return entriesOf(byId.get(id)).filter(({ message }) => message.mine);
    },

    notDisplayed(messages, chat) {
      catchUp(messages);
      return Array.from(notDisplayed.get(chat) ?? [], (entry) => entry.message);
    },
  };
}

function firstDifference(a: Messages, b: Messages): number {
  let at = 0;
  while (at < a.length && at < b.length && a[at] === b[at]) at++;
  return at;
}

/** How many messages both lists end with, not counting those before `start`. */
function sharedEnd(a: Messages, b: Messages, start: number): number {
  const most = Math.min(a.length, b.length) - start;
  let count = 0;
  while (count < most && a[a.length - 1 - count] === b[b.length - 1 - count]) count++;
  return count;
}

function entriesOf(slot: IndexedMessage | IndexedMessage[] | undefined): IndexedMessage[] {
  return slot === undefined ? [] : Array.isArray(slot) ? slot : [slot];
}

/** Each id once, although most messages carry the same one twice. */
function visitIds(message: ChatMessage, visit: (id: string) => void): void {
  const { id, originId, stanzaIds } = message;
  visit(id);
  if (originId && originId !== id) visit(originId);
  const seen = stanzaIds && stanzaIds.length > 1 ? new Set([id, originId]) : null;
  for (const ref of stanzaIds ?? []) {
    if (!ref.id || ref.id === id || ref.id === originId || seen?.has(ref.id)) continue;
    seen?.add(ref.id);
    visit(ref.id);
  }
}
