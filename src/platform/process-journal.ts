/*
 * Records operations step by step in memory, tells watchers which entry changed, and stores part
 * of the entries for a week. An operation is begun, noted and finished under one id; steps and
 * endings for an unknown id are ignored. Stored entries are loaded once, at the first beginning or
 * lookup. Texts are redacted on their way in, and again when they come back from storage.
 */
import { isRecord } from '../common/record';
import { redactLogText } from '../common/redact';
import { cutText } from '../common/text';
import { createDelayedWrite } from './delayed-write';
import { readStoredJson, storedText } from './stored-text';

const STORAGE_KEY = 'orvanta.omemo.diagnostics.v1';
const MOST_ENTRIES = 200;
/**
 * An entry can hold one more, the overflow note.
 */
const MOST_STEPS = 60;
const WRITE_DELAY_MS = 1000;
/** Of what is stored. */
const MOST_STORED = 50;
const STORED_MS = 7 * 24 * 3_600_000;
const LONGEST_STORED_ID = 256;
const LONGEST_STORED_TEXT = 512;
/**
 * Loaded entries get this title, whatever title was stored.
 */
const STORED_TITLE = 'Расшифровка сообщения';
const OVERFLOW = '…дальнейшие шаги не пишем, их слишком много';

/** What stands before a step. */
export const STEP_MARKS = { info: '·', ok: '✓', warn: '!', error: '✕' } as const;

export type StepKind = keyof typeof STEP_MARKS;

interface ProcessStep {
  at: number;
  kind: StepKind;
  text: string;
  detail?: string;
}

/** One operation, step by step. A change replaces the entry. */
export interface ProcessEntry {
  id: string;
  title: string;
  startedAt: number;
  steps: readonly ProcessStep[];
  /**
   * Absent while the operation runs.
   */
  finishedAt?: number;
  ok?: boolean;
}

/**
 * Order matters: trimming removes from the front, and storing takes from the end. Setting an id
 * again keeps its place in the map.
 */
const entries = new Map<string, ProcessEntry>();
const listeners = new Set<(id: string) => void>();
const writing = createDelayedWrite(write, WRITE_DELAY_MS);
let isLoaded = false;

/** Opens the record of an operation that people can look up and copy, instead of an older one. */
export function beginProcess(id: string, title: string): void {
  // Loading first puts stored entries before the new one and keeps them from replacing it later.
  load();
  entries.set(id, { id, title: redactLogText(title), startedAt: Date.now(), steps: [] });
  // A Map may lose keys while it is walked; with 201 entries, one goes and the loop stops.
  for (const oldest of entries.keys()) {
    if (entries.size <= MOST_ENTRIES) break;
    entries.delete(oldest);
  }
  tell(id);
}

export function noteProcessStep(id: string, kind: StepKind, text: string, detail?: string): void {
  const entry = entries.get(id);
  // More steps than the limit means that the overflow note is already there.
  if (!entry || entry.steps.length > MOST_STEPS) return;
  const isFull = entry.steps.length === MOST_STEPS;
  const step: ProcessStep = isFull
    ? { at: Date.now(), kind: 'warn', text: OVERFLOW }
    : {
        at: Date.now(),
        kind,
        text: redactLogText(text),
        ...(detail && { detail: redactLogText(detail) }),
      };
  // Entry and list are new objects, so whoever holds the earlier entry keeps it unchanged and can
  // notice the difference by identity.
  entries.set(id, { ...entry, steps: [...entry.steps, step] });
  // An error is worth storing at once, since the operation may never be finished.
  if (kind === 'error') writing.soon();
  tell(id);
}

export function finishProcess(id: string, ok: boolean): void {
  const entry = entries.get(id);
  if (!entry) return;
  entries.set(id, { ...entry, finishedAt: Date.now(), ok });
  writing.soon();
  tell(id);
}

export function getProcess(id: string): ProcessEntry | undefined {
  load();
  return entries.get(id);
}

/** Tells the id of every entry that changes. */
export function subscribeProcessJournal(listener: (id: string) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The whole entry as a text to be copied. */
export function processReportText(id: string): string {
  const entry = getProcess(id);
  if (!entry) return 'Процесс не найден – возможно, приложение перезапускали.';
  const { title, startedAt, steps, finishedAt, ok } = entry;
  // Time since the start, to a tenth: 12,340 ms gives 12.3с.
  const secondsAt = (at: number) => `${((at - startedAt) / 1000).toFixed(1)}с`;
  const lines = steps.map(({ at, kind, text, detail }) => {
    // Seven characters keep the texts aligned up to +999.9с.
    const time = `+${secondsAt(at)}`.padStart(7);
    return `${STEP_MARKS[kind]} ${time}  ${text}${detail ? ` - ${detail}` : ''}`;
  });
  const end = finishedAt
    ? `${ok ? 'Готово за' : 'Не получилось, прошло'} ${secondsAt(finishedAt)}`
    : `Ещё идёт, прошло ${secondsAt(Date.now())}`;
  return [title, `начато ${clockTime(startedAt)}`, '', ...lines, '', end].join('\n');
}

function tell(id: string): void {
  for (const listener of listeners) {
    try {
      listener(id);
    } catch {
      // The operation that is recorded must not suffer from who watches it.
    }
  }
}

function clockTime(ms: number): string {
  const date = new Date(ms);
  const [hours, minutes, seconds] = [date.getHours(), date.getMinutes(), date.getSeconds()].map(
    (part) => String(part).padStart(2, '0'),
  );
  return `${hours}:${minutes}:${seconds}.${String(date.getMilliseconds()).padStart(3, '0')}`;
}

/** What opened a file names its key, so only messages are stored. */
function write(): void {
  // Filtering comes before the cut to the newest entries, so operations that aren't stored take no
  // places from those that are.
  const stored = [...entries.values()].filter(
    ({ id, startedAt }) => isStoredId(id) && Date.now() - startedAt <= STORED_MS,
  );
  storedText.write(STORAGE_KEY, JSON.stringify(stored.slice(-MOST_STORED)));
}

function load(): void {
  if (isLoaded) return;
  // Set before reading, so damaged storage isn't tried again at each call.
  isLoaded = true;
  const stored = readStoredJson(storedText, STORAGE_KEY);
  if (!Array.isArray(stored)) return;
  for (const entry of stored.slice(-MOST_STORED).map(readEntry)) {
    if (entry) entries.set(entry.id, entry);
  }
}

/**
 * Gives null for an entry that can't be used; a damaged step costs that step alone.
 */
function readEntry(value: unknown): ProcessEntry | null {
  if (!isRecord(value) || !Array.isArray(value.steps)) return null;
  const { id, startedAt, finishedAt, ok } = value;
  if (typeof id !== 'string' || !isStoredId(id) || !isTime(startedAt)) return null;
  // Age is checked here too, because days may have passed since the writing.
  if (Date.now() - startedAt > STORED_MS) return null;
  // The cut comes before the check, so damaged steps count among the sixty.
  const steps = value.steps.slice(0, MOST_STEPS).flatMap(readStep);
  // An operation from an earlier run can't still be going. Without a stored end it gets the time
  // of its last step, or else its start, and it counts as failed unless success was stored.
  return {
    id,
    title: STORED_TITLE,
    startedAt,
    steps,
    finishedAt: isTime(finishedAt) ? finishedAt : (steps.at(-1)?.at ?? startedAt),
    ok: ok === true,
  };
}

/**
 * Returns a list so that flatMap drops a bad step as an empty one.
 */
function readStep(value: unknown): ProcessStep[] {
  if (!isRecord(value)) return [];
  const { at, kind, text, detail } = value;
  if (!isTime(at) || typeof text !== 'string' || !isStepKind(kind)) return [];
  const step = { at, kind, text: storedForm(text) };
  return [typeof detail === 'string' ? { ...step, detail: storedForm(detail) } : step];
}

/**
 * Redaction goes first: a cut could leave half an address that is no longer recognised.
 */
function storedForm(text: string): string {
  return cutText(redactLogText(text), LONGEST_STORED_TEXT);
}

/**
 * Both writing and loading ask this, so an id with another prefix, such as media:, neither gets
 * into storage nor comes back from it.
 */
function isStoredId(id: string): boolean {
  return id.startsWith('omemo:') && id.length <= LONGEST_STORED_ID;
}

/**
 * JSON can yield Infinity, from 1e999 for example, and that would spoil the arithmetic with times.
 */
function isTime(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

function isStepKind(value: unknown): value is StepKind {
  // Own keys alone count, so inherited names such as constructor are refused.
  return typeof value === 'string' && Object.hasOwn(STEP_MARKS, value);
}
