import { compareMessages } from './conversation';
import type { ChatMessage } from './types';

type Messages = readonly ChatMessage[];

/** A new list with the messages at their places. */
export function insertInOrder(list: Messages, added: Messages): Messages {
  const sorted = added.length > 1 ? added.toSorted(compareMessages) : added;
  const [first] = sorted;
  if (!first) return list;
  const start = firstAfter(list, first);
  if (start === list.length) return list.concat(sorted);

  const merged = list.slice(0, start);
  let next = start;
  for (const message of sorted) {
    const place = firstAfter(list, message, next);
    for (; next < place; next++) merged.push(list[next] as ChatMessage);
    merged.push(message);
  }
  for (; next < list.length; next++) merged.push(list[next] as ChatMessage);
  return merged;
}

/** A new list with some messages replaced; one whose time changed moves to its new place. */
export function replaceInOrder(
  list: Messages,
  changes: ReadonlyMap<ChatMessage, ChatMessage>,
): Messages {
  const replaced = list.slice();
  let staysInOrder = true;
  for (const [message, changed] of changes) {
    const place = placeOf(list, message);
    if (place < 0) continue;
    replaced[place] = changed;
    staysInOrder &&= compareMessages(message, changed) === 0;
  }
  return staysInOrder ? replaced : replaced.sort(compareMessages);
}

/** Where this very record stands, or -1. */
export function placeOf(list: Messages, message: ChatMessage): number {
  const place = firstAfter(list, message) - 1;
  return list[place] === message ? place : list.indexOf(message);
}

/** The place of the first message that belongs behind the given one. */
export function firstAfter(list: Messages, message: ChatMessage, from = 0): number {
  let low = from;
  let high = list.length;
  while (low < high) {
    const middle = (low + high) >>> 1;
    if (compareMessages(list[middle] as ChatMessage, message) <= 0) low = middle + 1;
    else high = middle;
  }
  return low;
}
