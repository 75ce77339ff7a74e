import { compareMessages } from './conversation';
import type { ChatMessage, MessageMap } from './types';

type Messages = readonly ChatMessage[];

/** The record that the store holds now, and the conversation it stands in. */
interface IndexedMessage {
  readonly chat: string;
  message: ChatMessage;
}

/**
 * Finds messages by id without walking through lists, however many are loaded. The lists stay the
 * truth: the index compares them by identity at every question, and reads again what others wrote.
 */
export interface MessageIndex {
  /** The chat's messages that anyone may name by this id, in their order. */
  find(messages: MessageMap, chat: string, id: string): ChatMessage[];
  /** The own messages that anyone may name by this id, in every chat. */
  findOwn(messages: MessageMap, id: string): IndexedMessage[];
  /** The chat's own messages that nobody has seen yet. */
  notDisplayed(messages: MessageMap, chat: string): ChatMessage[];
  /**
   * Follows one change of one chat, from its old record to the new one: a message that came has no
   * old record, one that went has no new one.
   */
  follow(
    before: MessageMap,
    after: MessageMap,
    chat: string,
    changes: Iterable<readonly [old: ChatMessage | null, now: ChatMessage | null]>,
  ): void;
  /** Takes in what was written past the index, so that the next question needn't. */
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
      if (messages[chat] === list) continue;
      for (const message of list) drop(chat, message);
      lists.delete(chat);
    }
    for (const [chat, list] of Object.entries(messages)) {
      if (lists.has(chat)) continue;
      for (const message of list) add({ chat, message });
      lists.set(chat, list);
    }
    known = messages;
  }

  function add(entry: IndexedMessage): void {
    visitIds(entry.message, (id) => {
      const slot = byId.get(id);
      byId.set(id, slot ? [...entriesOf(slot), entry] : entry);
    });
    noteDisplayed(entry);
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

  function replace(chat: string, old: ChatMessage, now: ChatMessage): void {
    const hasSameIds =
      old.id === now.id && old.originId === now.originId && old.stanzaIds === now.stanzaIds;
    const entry = entriesOf(byId.get(old.id)).find((other) => other.message === old);
    if (entry && hasSameIds) {
      entry.message = now;
      noteDisplayed(entry);
      return;
    }
    drop(chat, old);
    add({ chat, message: now });
  }

  function noteDisplayed(entry: IndexedMessage): void {
    const { mine, receipt } = entry.message;
    const waiting = notDisplayed.get(entry.chat) ?? new Set();
    if (mine && receipt !== 'displayed') waiting.add(entry);
    else waiting.delete(entry);
    notDisplayed.set(entry.chat, waiting);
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

    follow(before, after, chat, changes) {
      catchUp(before);
      for (const [old, now] of changes) {
        if (old && now) replace(chat, old, now);
        else if (old) drop(chat, old);
        else if (now) add({ chat, message: now });
      }
      const list = after[chat];
      if (list) lists.set(chat, list);
      else lists.delete(chat);
      known = after;
    },
  };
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
