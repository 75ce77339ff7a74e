/*
 * Turns changes of connection and update state into short Russian lines and keeps them as a
 * bounded journal. The two text functions compare a state before with one after and return null
 * when nothing is worth noting. What they return can go through `withNote`, which builds a new
 * array and leaves the old one untouched. Loading treats the stored JSON as unknown and keeps just
 * the entries it can read.
 */
import type { ConnState } from '../../chats/types';
import type { UpdateState } from '../../common/bridge';
import { isRecord } from '../../common/record';
import { cutText } from '../../common/text';
import { readStoredJson, type TextStorage } from '../../platform/stored-text';

const JOURNAL_KEY = 'orvanta.status.journal';
const KEPT_IN_MEMORY = 200;
const KEPT_ON_DISK = 50;
const TEXT_LENGTH = 200;

/** "check" entries are results of the self-check, noted by the status panel. */
export type StatusJournalKind = 'net' | 'update' | 'human' | 'check';

export interface StatusJournalEntry {
  at: number;
  kind: StatusJournalKind;
  text: string;
  /** How often this was noted in a row. */
  count: number;
}

export type StatusJournal = readonly StatusJournalEntry[];

export function loadStatusJournal(storage: TextStorage): StatusJournal {
  const stored = readStoredJson(storage, JOURNAL_KEY);
  // Unreadable entries go before the cut, so they don't take the places of readable ones.
  return Array.isArray(stored) ? stored.flatMap(readEntry).slice(-KEPT_ON_DISK) : [];
}

export function saveStatusJournal(storage: TextStorage, journal: StatusJournal): void {
  storage.write(JOURNAL_KEY, JSON.stringify(journal.slice(-KEPT_ON_DISK)));
}

/** The journal with one more entry; what repeats the last one only raises its count. */
export function withNote(
  journal: StatusJournal,
  kind: StatusJournalKind,
  fullText: string,
  at: number,
): StatusJournal {
  // The ellipsis counts towards the limit: 250 characters become 199 and "…". Repeats are compared
  // after this, so long texts that differ only in their cut-off end count as one.
  const text = fullText.length > TEXT_LENGTH ? `${cutText(fullText, TEXT_LENGTH - 1)}…` : fullText;
  const last = journal.at(-1);
  if (last?.kind === kind && last.text === text) {
    // The entry takes the time of its latest repeat; that of the first is not kept.
    return [...journal.slice(0, -1), { ...last, at, count: last.count + 1 }];
  }
  return [...journal, { at, kind, text, count: 1 }].slice(-KEPT_IN_MEMORY);
}

export interface NetBefore {
  conn: ConnState;
  down: boolean;
  wasOnline: boolean;
}

export interface NetAfter {
  conn: ConnState;
  down: boolean;
  error: string | null;
}

export function connectionJournalText(before: NetBefore, after: NetAfter): string | null {
  // Comes first, so a line lost in the same step as a change of `conn` is told as lost.
  if (!before.down && after.down) return 'Связь пропала';
  if (before.conn === after.conn) return null;
  switch (after.conn) {
    case 'online':
      return before.wasOnline ? 'Связь вернулась' : 'Вошли в сеть';
    case 'reconnecting':
      return 'Переподключаемся';
    case 'error':
      return after.error ? `Ошибка связи: ${after.error}` : null;
    default:
      return null;
  }
}

/** `before` is the last state that the journal knows, not the last one that passed by. */
export function updateJournalText(before: UpdateState | null, after: UpdateState): string | null {
  // With no state before, this is false and the first one is noted.
  const isRepeated = before?.status === after.status;
  switch (after.status) {
    case 'none':
      return isRepeated ? null : 'Проверили обновления: новой версии нет';
    case 'available':
      return isRepeated && before.version === after.version
        ? null
        : `Есть новая версия ${after.version ?? ''}`.trimEnd();
    case 'downloading':
      // Progress changes only the percentage, so one download gives one line.
      return isRepeated ? null : `Качаем версию ${after.version ?? ''}`.trimEnd();
    case 'ready':
      return isRepeated ? null : `Версия ${after.version ?? ''} скачана`;
    case 'error':
      return isRepeated && before.message === after.message
        ? null
        : `Обновление: ${after.message ?? 'неизвестная ошибка'}`;
    default:
      return null;
  }
}

const journalTime = new Intl.DateTimeFormat('ru', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
});

/** For the status panel's list. */
export function formatStatusTime(ms: number): string {
  return journalTime.format(ms);
}

/**
 * Typed as unknown so that `includes` accepts a stored value of any type, while `satisfies` still
 * checks the names.
 */
const KINDS: readonly unknown[] = ['net', 'update', 'human', 'check'] satisfies StatusJournalKind[];

/**
 * An empty array lets `flatMap` drop the entry. A missing count is read as 1.
 */
function readEntry(value: unknown): StatusJournalEntry[] {
  if (!isRecord(value)) return [];
  const { at, kind, text, count } = value;
  if (typeof at !== 'number' || typeof text !== 'string' || !isKind(kind)) return [];
  return [{ at, kind, text, count: typeof count === 'number' ? count : 1 }];
}

function isKind(value: unknown): value is StatusJournalKind {
  return KINDS.includes(value);
}
