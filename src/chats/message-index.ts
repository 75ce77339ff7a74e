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

/** One large map for all chats would stand still for a second whenever it has to grow. */
interface ChatIndex {
  readonly list: Messages;
  readonly byId: Map<string, ChatMessage | ChatMessage[]>;
  readonly notDisplayed: Set<ChatMessage>;
}

export function createMessageIndex(): MessageIndex {
  let known: MessageMap = {};
  const chats = new Map<string, ChatIndex>();

  function catchUp(messages: MessageMap): void {
    if (messages === known) return;
    for (const chat of chats.keys()) {
      if (!messages[chat]?.length) chats.delete(chat);
    }
    for (const [chat, list] of Object.entries(messages)) {
      const index = chats.get(chat) ?? { list: [], byId: new Map(), notDisplayed: new Set() };
      if (index.list === list || list.length === 0) continue;
      follow(index, list);
      chats.set(chat, { ...index, list });
    }
    known = messages;
  }

  return {
    catchUp,

    find(messages, chat, id) {
      catchUp(messages);
      return messagesIn(chats.get(chat)?.byId.get(id)).toSorted(compareMessages);
    },

    findOwn(messages, id) {
      catchUp(messages);
      return Array.from(chats, ([chat, { byId }]) =>
        messagesIn(byId.get(id))
          .filter(({ mine }) => mine)
          .map((message) => ({ chat, message })),
      ).flat();
    },

    notDisplayed(messages, chat) {
      catchUp(messages);
      return [...(chats.get(chat)?.notDisplayed ?? [])];
    },
  };
}

/** One change leaves most of a list as it was, and comparing is much cheaper than indexing. */
function follow(index: ChatIndex, after: Messages): void {
  const { list: before } = index;
  const start = firstDifference(before, after);
  const shared = sharedEnd(before, after, start);
  const gone = before.slice(start, before.length - shared);
  const come = after.slice(start, after.length - shared);
  const isReplaced = gone.length === come.length;
  gone.forEach((message, at) => {
    if (!isReplaced || message !== come[at]) drop(index, message);
  });
  come.forEach((message, at) => {
    if (!isReplaced || message !== gone[at]) add(index, message);
  });
}

function add({ byId, notDisplayed }: ChatIndex, message: ChatMessage): void {
  visitIds(message, (id) => {
    const slot = byId.get(id);
    byId.set(id, slot ? [...messagesIn(slot), message] : message);
  });
  if (message.mine && message.receipt !== 'displayed') notDisplayed.add(message);
}

function drop({ byId, notDisplayed }: ChatIndex, message: ChatMessage): void {
  visitIds(message, (id) => {
    const rest = messagesIn(byId.get(id)).filter((other) => other !== message);
    const [only] = rest;
    if (!only) byId.delete(id);
    else byId.set(id, rest.length === 1 ? only : rest);
  });
  notDisplayed.delete(message);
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

function messagesIn(slot: ChatMessage | ChatMessage[] | undefined): readonly ChatMessage[] {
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
