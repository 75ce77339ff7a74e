import { createIndexedTable } from './indexed-table';

/** Lies among the records and reaches the disk together with them, so it tells how old they are. */
const REVISION_KEY = 'orvanta.revision';
/** Between two writes, so that a flood of messages or a fast typist doesn't keep the disk busy. */
const PAUSE_MS = 250;

export interface RecordCopy {
  /** null for a removed record. */
  text: string | null;
  revision: number;
}

/** Named after what it held first. */
export const recordCopies = createIndexedTable<RecordCopy>('ruredazidar-settings');

let waiting = new Map<string, RecordCopy>();
let writing: Promise<void> | null = null;
let mayWriteAt = 0;
let endPause = () => {};
let areHeld = false;
/** How many wait for the end of all writes; there are no pauses meanwhile. */
let inHurry = 0;

/**
 * Key-value storage answers at once but reaches the disk up to a minute later. So each change of a
 * record is also written to a database, which takes some milliseconds. Only one write runs at a time,
 * and the next one, a moment later, takes everything that has changed meanwhile.
 */
export function copyRecord(key: string, text: string | null): void {
  if (areHeld) return;
  // Time moves on in all tabs, and also when the last copies could not be read.
  const revision = Math.max(Date.now(), readRevision() + 1);
  writeRevision(revision);
  waiting.set(key, { text, revision });
  writing ??= writeWaiting();
}

/** Until the next start nothing counts as newer than the copies that are there. */
export function holdCopies(): void {
  areHeld = true;
}

/** Ends when every record as it is now would survive a crash, or can't be copied. */
export async function recordsCopied(): Promise<void> {
  inHurry += 1;
  endPause();
  await writing;
  inHurry -= 1;
}

export function readRevision(): number {
  return Number(localStorage.getItem(REVISION_KEY)) || 0;
}

export function writeRevision(revision: number): void {
  try {
    localStorage.setItem(REVISION_KEY, String(revision));
  } catch {
    // The next start takes the copies for newer, and they are no older than the records.
  }
}

async function writeWaiting(): Promise<void> {
  while (waiting.size > 0) {
    await pause();
    const copies = waiting;
    waiting = new Map();
    try {
      await recordCopies.putAll(copies);
    } catch {
      // Mostly the disk is full. They go with the next change.
      waiting = new Map([...copies, ...waiting]);
      break;
    }
    mayWriteAt = performance.now() + PAUSE_MS;
  }
  writing = null;
}

async function pause(): Promise<void> {
  const pauseMs = mayWriteAt - performance.now();
  if (pauseMs <= 0 || inHurry > 0) return;
  await new Promise<void>((resolve) => {
    endPause = resolve;
    setTimeout(resolve, pauseMs);
  });
}
