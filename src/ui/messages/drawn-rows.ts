import { firstAfter } from '../../chats/message-order';
import type { ChatMessage } from '../../chats/types';
import type { ViewPlace } from './list-view';

/** No row is lower. */
const LEAST_ROW_PX = 32;
/** Stands for a row that isn't drawn, so that the scrollbar shows how long the chat is. */
export const ROW_ESTIMATE_PX = 60;

type Messages = readonly ChatMessage[];

/** The messages from `start` to before `end` have rows. */
export interface DrawnRange {
  start: number;
  end: number;
}

/**
 * A long chat has rows only around the message that is being read, or, without one, at its end.
 * There are always more than fit into the view, whatever the messages are like.
 */
export function drawnRange(messages: Messages, centre: ChatMessage | null): DrawnRange {
  const view = Math.ceil(window.innerHeight / LEAST_ROW_PX);
  const { length } = messages;
  if (!centre) return { start: Math.max(0, length - 2 * view), end: length };
  const at = firstAfter(messages, centre) - 1;
  return { start: Math.max(0, at - 2 * view), end: Math.min(length, at + 3 * view) };
}

/** The message around which rows have to be drawn now, or null while there are enough. */
export function nextCentre(
  messages: Messages,
  { start, end }: DrawnRange,
  place: ViewPlace,
  messageOf: (row: HTMLElement) => ChatMessage | undefined,
): ChatMessage | null {
  const margin = place.height / 2;
  const endsAbove = start > 0 && place.drawnAbove < margin;
  const endsBelow = end < messages.length && place.drawnBelow < margin;
  if (!endsAbove && !endsBelow) return null;
  if (place.firstRow) return messageOf(place.firstRow) ?? null;
  // Somebody has pulled the scrollbar to where no row is drawn.
  const index = endsAbove
    ? Math.floor(place.above / ROW_ESTIMATE_PX)
    : messages.length - Math.ceil((place.below + place.height) / ROW_ESTIMATE_PX);
  return messages[Math.max(0, Math.min(index, messages.length - 1))] ?? null;
}
