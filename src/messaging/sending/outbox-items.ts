import { type AccountRecord, accountRecord } from '../../chats/account-record';
import type { MediaKind } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { spreadPauseMs } from '../../common/retry-delay';
import { appLog } from '../../platform/log';
import type { MessageChange } from './payloads';

/** So many counted failures end an item that can't wait longer. */
const MAX_ATTEMPTS = 6;
/** So often in a row the line may break over a text until the text is to blame. */
const MAX_BREAKS = 3;
/** A server that can't bear a text hangs up so soon after it. Later the line has mostly gone by itself. */
const HANG_UP_MS = 5000;
const RETRY_PAUSES = { firstMs: 2000, longestMs: 120_000 };
/** So much may be on its way at once that a slow line still has room for its pings. */
const MAX_LENGTH_ON_LINE = 20_000;
const LINK_LIMIT_MS = 24 * 60 * 60_000;
/** So long a text waits for the files before it, which is enough for photos, but not for a film. */
const FILES_FIRST_MS = 15_000;
/** What sealing adds to the length of a text, roughly. */
const SEAL_LENGTH = 1000;

/** What makes a message one with a file. Its bytes lie elsewhere until the server has them. */
export interface OutgoingFile {
  name: string;
  mime: string;
  kind: MediaKind;
  size: number;
  /** A photo that is made as small as a screen needs it, before it leaves. */
  shrinks?: boolean;
  /** Missing where nobody remembers. */
  uploadedAt?: number;
}

/** A message as it is written. */
export interface OutgoingMessage {
  /** Also the id of the own message and of its stanza. */
  id: string;
  /** The person or room. */
  to: BareJid;
  /** The text; for a file the link that opens it, empty until it is uploaded. */
  body: string;
  file?: OutgoingFile;
  /** When it was written; messages leave in this order. */
  ts: number;
  replyTo?: { id: string; body: string; from: string };
  /** Instead of a text: what it changes about an earlier message. */
  change?: MessageChange;
  /** Others may have it, although the server hasn't said so. */
  hasLeft?: boolean;
  /** Forwarded, for instance: its chat wasn't open, so what stands there may be unread. */
  isAside?: boolean;
}

/** One message that waits to be sent, or to be confirmed. */
export interface OutboxItem extends OutgoingMessage {
  /**
   * "held": it is being edited or deleted, and must not leave as it was. "sent": it has left, and the
   * server hasn't confirmed it yet. "failed": it stays until the user sends it again.
   */
  phase: 'waiting' | 'held' | 'uploading' | 'sending' | 'sent' | 'failed';
  attempts: number;
  /** How often in a row the line has broken before the server confirmed the text. */
  breaks?: number;
  error?: string;
  /** The server has no room for its file now. */
  isRefused?: boolean;
  /** When a waiting one is due; 0 at once. */
  nextAt: number;
  /** From then on a text waits for no more uploads; missing until the line has stood. */
  passesAt?: number;
}

/** The server may soon delete the file, and its readers need some time. */
export class LinkTooOld extends Error {}

export function checkLink({ file }: OutgoingMessage, now = Date.now()): void {
  if (now - (file?.uploadedAt ?? now) > LINK_LIMIT_MS) throw new LinkTooOld();
}

/** Makes an item due at once, as if nothing had gone wrong. */
export function renew(item: OutboxItem, now: number): void {
  const fresh = { attempts: 0, breaks: 0, error: undefined, isRefused: false };
  Object.assign(item, fresh, { phase: 'waiting', nextAt: now });
}

export function noteFailure(item: OutboxItem, now: number, canWait: boolean): void {
  item.attempts += 1;
  const isOver = item.attempts >= MAX_ATTEMPTS && !canWait;
  item.phase = isOver ? 'failed' : 'waiting';
  item.nextAt = now + spreadPauseMs(RETRY_PAUSES, item.attempts);
}

/** The line broke before the server confirmed the text. */
export function noteBreak(item: OutboxItem, leftAt: number, now: number): void {
  // On a slow line each character may take a millisecond before the server has the whole.
  const isToBlame = isSuspect(item) && now - leftAt < HANG_UP_MS + textOf(item).length;
  item.breaks = (item.breaks ?? 0) + 1;
  item.nextAt = now;
  item.phase = isToBlame ? 'failed' : 'waiting';
  if (isToBlame) item.error = 'Связь обрывается на этом сообщении';
}

/** Whether the next break may end the item, so that nothing else may be the cause of it. */
export function isSuspect({ breaks = 0 }: OutboxItem): boolean {
  return breaks >= MAX_BREAKS - 1;
}

/**
 * A text was given up after all its attempts. Each that waited behind it gets one of its own, at
 * once: mostly it lacks the same, and nobody wants to be told so a minute later for every text.
 */
export function shortenWait(items: readonly OutboxItem[], givenUp: OutboxItem, now: number): void {
  for (const item of items) {
    if (item.to !== givenUp.to || item.phase !== 'waiting') continue;
    item.attempts = MAX_ATTEMPTS - 1;
    item.nextAt = now;
  }
}

/** The message that is shown in the chat for it. */
export function shownAs({ id, change }: OutgoingMessage): string {
  return change?.targetId ?? id;
}

/** Nobody needs what was deleted since, nor an older choice that has not left yet. */
export function isReplacedBy(item: OutboxItem, { to, change }: OutgoingMessage): boolean {
  if (!change || item.to !== to) return false;
  if (item.id === change.targetId) return change.kind === 'retract';
  const isWaiting = item.phase === 'waiting' || item.phase === 'failed';
  const isOfKind = item.change?.kind === change.kind || change.kind === 'retract';
  return item.change?.targetId === change.targetId && isWaiting && isOfKind;
}

export function needsUpload({ file, body }: OutgoingMessage): boolean {
  return file !== undefined && !body;
}

/** The line stands: from now on the item waits for others' uploads, but not for long. */
export function noteOnline(item: OutboxItem, now: number): void {
  item.passesAt ??= now + FILES_FIRST_MS;
}

/**
 * Which waiting items may leave next, and when: of each chat only the first, because order counts.
 * But a text passes files that have been uploaded for long, or can't be.
 */
export function nextItems(items: readonly OutboxItem[]): { item: OutboxItem; dueAt: number }[] {
  const heldBack = new Map<string, 'files' | 'all'>();
  const next: { item: OutboxItem; dueAt: number }[] = [];
  const leaving = new Set(items.filter(({ phase }) => phase !== 'sent').map(({ id }) => id));
  for (const item of items.toSorted((a, b) => a.ts - b.ts)) {
    const { to, phase, file, change, nextAt, passesAt = Number.POSITIVE_INFINITY } = item;
    // A change waits for its message, and for nothing else in the chat.
    const place = change ? `${to} ${change.targetId}` : to;
    const held = change && leaving.has(change.targetId) ? 'all' : heldBack.get(place);
    if (phase === 'failed' || phase === 'sent' || held === 'all' || (held && file)) continue;
    // A film that is too much for today must not keep the photos behind it waiting.
    if (!item.isRefused) heldBack.set(place, needsUpload(item) ? 'files' : 'all');
    if (phase === 'waiting') next.push({ item, dueAt: held ? Math.max(nextAt, passesAt) : nextAt });
  }
  return next;
}

/** Whether the server has to confirm what was sent before more is sent. */
export function fillsLine(items: readonly OutboxItem[]): boolean {
  const sent = items.filter(({ phase }) => phase === 'sent');
  const length = sent.reduce((sum, item) => sum + textOf(item).length + SEAL_LENGTH, 0);
  return length >= MAX_LENGTH_ON_LINE;
}

function textOf({ body, change }: OutboxItem): string {
  return change?.kind === 'edit' ? change.body : body;
}

type StoredItem = Omit<OutboxItem, 'to' | 'phase'> & { to: string; failed?: boolean };

/** What an earlier run has left: only what had failed doesn't leave by itself. */
export function loadOutbox(account: BareJid): OutboxItem[] {
  const stored = storedOutbox(account).read();
  return stored.map(({ failed, ...item }) => ({
    ...item,
    to: bareJid(item.to),
    phase: failed ? 'failed' : 'waiting',
    attempts: item.attempts ?? 0,
    nextAt: 0,
  }));
}

export function saveOutbox(account: BareJid, items: readonly OutboxItem[]): void {
  const stored = items.map(({ phase, ...item }) => {
    return { ...item, nextAt: 0, passesAt: undefined, failed: phase === 'failed' };
  });
  if (!storedOutbox(account).write(stored.length > 0 ? stored : null)) {
    appLog.warn('msg', 'queued texts not stored', { items: items.length });
  }
}

function storedOutbox(account: BareJid): AccountRecord<readonly StoredItem[]> {
  return accountRecord(account, 'orvanta.textOutbox.', (stored) =>
    Array.isArray(stored) ? stored.filter(isStoredItem) : [],
  );
}

function isStoredItem(value: unknown): value is StoredItem {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.to === 'string' &&
    typeof value.body === 'string' &&
    typeof value.ts === 'number'
  );
}
