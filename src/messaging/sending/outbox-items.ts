import { bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { appLog } from '../../platform/log';
import { readStoredJson, type TextStorage } from '../../platform/stored-text';

/** So many counted failures end an item that can't wait longer. */
const MAX_ATTEMPTS = 6;
/** So often in a row the line may break over a text until the text is to blame. */
const MAX_BREAKS = 3;
const RETRY_BASE_MS = 2000;
const RETRY_CAP_MS = 120_000;
const OUTBOX_MAX_ITEMS = 500;
/** So much may be on its way at once that a slow line still has room for its pings. */
const MAX_LENGTH_ON_LINE = 20_000;
/** What sealing adds to the length of a text, roughly. */
const SEAL_LENGTH = 1000;

/** One text that waits to be sent. */
export interface TextOutboxItem {
  /** Also the id of the own message and of its stanza. */
  id: string;
  /** Bare JID of the person or room. */
  to: string;
  body: string;
  /** When it was written; texts leave in this order. */
  ts: number;
  replyTo?: { id: string; body: string; from: string };
  attempts: number;
  /** How often in a row the line has broken before the server confirmed the text. */
  breaks?: number;
  /** It has been sent, and others may have it although the server hasn't said so. */
  hasLeft?: boolean;
  error?: string;
  failed?: boolean;
  /** When it is due; 0 at once, infinity for a failed one. */
  nextAt: number;
}

export function retryDelayMs(attempts: number, rand: number): number {
  const doublings = Math.max(1, Math.floor(attempts)) - 1;
  const base = Math.min(RETRY_CAP_MS, RETRY_BASE_MS * 2 ** doublings);
  return Math.round(base * (0.7 + rand * 0.6));
}

export function noteFailure(
  item: TextOutboxItem,
  error: string,
  now: number,
  rand: number,
  canWait = false,
): TextOutboxItem {
  const attempts = item.attempts + 1;
  const noted = { ...item, attempts, error };
  if (attempts >= MAX_ATTEMPTS && !canWait) return giveUp(noted, error);
  return { ...noted, failed: false, nextAt: now + retryDelayMs(attempts, rand) };
}

/** The line broke before the server confirmed the text. */
export function noteBreak(item: TextOutboxItem, now: number): TextOutboxItem {
  const breaks = (item.breaks ?? 0) + 1;
  const noted = { ...item, breaks, hasLeft: true, nextAt: now };
  return breaks < MAX_BREAKS ? noted : giveUp(noted, 'Связь обрывается на этом сообщении');
}

/** Whether the next break ends the item, so that nothing else may be the cause of it. */
export function isSuspect({ breaks = 0 }: TextOutboxItem): boolean {
  return breaks >= MAX_BREAKS - 1;
}

export function giveUp(item: TextOutboxItem, error: string): TextOutboxItem {
  return { ...item, error, failed: true, nextAt: Number.POSITIVE_INFINITY };
}

/**
 * A text was given up after all its attempts. Each that waited behind it gets one of its own, at
 * once: mostly it lacks the same, and nobody wants to be told so a minute later for every text.
 */
export function shortenWait(item: TextOutboxItem, givenUp: TextOutboxItem, now: number) {
  return item.to === givenUp.to && !item.failed
    ? { ...item, attempts: MAX_ATTEMPTS - 1, nextAt: now }
    : item;
}

export function resetItem(item: TextOutboxItem, now: number): TextOutboxItem {
  const { error: _error, breaks: _breaks, ...rest } = item;
  return { ...rest, attempts: 0, failed: false, nextAt: now };
}

export function dueItems(items: readonly TextOutboxItem[], now: number): TextOutboxItem[] {
  return items.filter((item) => !item.failed && item.nextAt <= now).sort((a, b) => a.ts - b.ts);
}

/** A text that waits for its next attempt holds back the later ones of its chat: order counts. */
export function firstOfEachChat(items: readonly TextOutboxItem[]): TextOutboxItem[] {
  const first = new Map<string, TextOutboxItem>();
  for (const item of items) {
    const other = first.get(item.to);
    if (!item.failed && (!other || item.ts < other.ts)) first.set(item.to, item);
  }
  return [...first.values()];
}

/** Whether the server has to confirm these texts before more are sent. */
export function fillsLine(sent: readonly TextOutboxItem[]): boolean {
  const length = sent.reduce((sum, { body }) => sum + body.length + SEAL_LENGTH, 0);
  return length >= MAX_LENGTH_ON_LINE;
}

/** A new list with the item in its old place or at the end, where a full list loses its first. */
export function upsertItem(
  items: readonly TextOutboxItem[],
  item: TextOutboxItem,
): TextOutboxItem[] {
  return items.some(({ id }) => id === item.id)
    ? items.map((other) => (other.id === item.id ? item : other))
    : [...items, item].slice(-OUTBOX_MAX_ITEMS);
}

function outboxKey(account: string): string {
  return `orvanta.textOutbox.${bareJid(account)}`;
}

export function loadOutbox(account: string, storage: TextStorage | null): TextOutboxItem[] {
  const stored = storage && readStoredJson(storage, outboxKey(account));
  if (!Array.isArray(stored)) return [];
  return stored.filter(isOutboxItem).map((item) => ({
    ...item,
    attempts: item.attempts ?? 0,
    nextAt: item.failed ? Number.POSITIVE_INFINITY : 0,
  }));
}

export function saveOutbox(
  account: string,
  items: readonly TextOutboxItem[],
  storage: TextStorage | null,
): void {
  // JSON has no infinity, and a restart makes everything due anyway.
  const stored = items.map((item) => ({ ...item, nextAt: 0 }));
  const text = items.length > 0 ? JSON.stringify(stored) : null;
  if (storage && !storage.write(outboxKey(account), text)) {
    appLog.warn('msg', 'queued texts not stored', { items: items.length });
  }
}

function isOutboxItem(value: unknown): value is TextOutboxItem {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.to === 'string' &&
    typeof value.body === 'string' &&
    typeof value.ts === 'number'
  );
}
