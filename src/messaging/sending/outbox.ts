import { create } from 'zustand';
import { bareJid } from '../../common/jid';
import { hasSameFields } from '../../common/record';
import { storedText, type TextStorage } from '../../platform/stored-text';
import { StanzaTooLong } from '../../session/client';
import {
  dueItems,
  fillsLine,
  firstOfEachChat,
  giveUp,
  isSuspect,
  loadOutbox,
  noteBreak,
  noteFailure,
  resetItem,
  saveOutbox,
  shortenWait,
  type TextOutboxItem,
  upsertItem,
} from './outbox-items';

const ROOM_DEFER_MS = 400;
/** A line that has stood so long doesn't break by itself in the next moment. */
const STEADY_LINE_MS = 3000;
const FIRST_FLUSH_MS = 300;
const FIRST_FLUSH_SPREAD_MS = 1200;

export type OutboxPhase = 'inflight' | 'failed' | 'retrying' | 'waiting';

/** "inflight": the text may still arrive. "none": it had been sent, or was never queued. */
export type DropResult = 'none' | 'inflight' | 'queued';

export interface TextOutboxOptions {
  online(): boolean;
  account(): string | null;
  /** Shows the own message of an item that was stored by an earlier run. */
  ensureBubble(item: TextOutboxItem): void;
  /**
   * Hands the text to the connection; fails with a text for the user. `isTaken` tells later whether
   * the server got it, and a text that it did not get is sent again under its id.
   */
  transmit(item: TextOutboxItem): Promise<{ isTaken: Promise<boolean> }>;
  /** Whether the item has to wait for its room. */
  defer?(item: TextOutboxItem): boolean;
  /** Whether others may yet do what the item lacks, however often it has failed. */
  canWait?(item: TextOutboxItem, error: unknown): boolean;
  onFailed?(item: TextOutboxItem): void;
  onRetryLater?(item: TextOutboxItem): void;
  /** The line broke before the server took the text; false when it is known to have arrived. */
  onUntaken?(item: TextOutboxItem): boolean;
  /** Calls the listener when account or connection may have changed; gives the end of that. */
  subscribe?(listener: () => void): () => void;
  now?(): number;
  rand?(): number;
  /** null keeps the texts in memory only. */
  storage?: TextStorage | null;
}

export interface TextOutbox {
  enqueue(item: TextOutboxItem): void;
  /** Sends what is due; resolves when the running round has ended. */
  flush(): Promise<void>;
  has(id: string): boolean;
  /** Whether a text is queued or has left and isn't yet known to have arrived. */
  isPending(id: string): boolean;
  /** Makes a text due at once, also a failed one. */
  retryNow(id: string): void;
  /** What the waiting texts lacked may be there now: sends them without regard to their pauses. */
  hurry(): void;
  /** Somebody has named the text, so it has arrived. */
  noteArrived(id: string): void;
  /**
   * Holds a text back while it is edited or deleted, so that nobody gets it afterwards as it was.
   * `hasLeft`: others may have it, and must be told.
   */
  hold<Result>(id: string, change: (hasLeft: boolean) => Promise<Result>): Promise<Result>;
  /** Changes the words of a text that is still to leave, or may have to leave once more. */
  reword(id: string, body: string): void;
  drop(id: string): DropResult;
  dropChat(jid: string): number;
  /** Empties the queue and gives what was in it or isn't known to have arrived. */
  clear(): TextOutboxItem[];
  items(): TextOutboxItem[];
  stop(): void;
}

/** How far each queued text is, by message id. */
export const useTextOutbox = create<{ phase: Readonly<Record<string, OutboxPhase>> }>()(() => ({
  phase: {},
}));

let active: TextOutbox | null = null;

/**
 * The queue of one client. It follows the account, sends one text at a time in the order of writing,
 * and keeps each until the server has it, over outages and restarts.
 */
export function createTextOutbox(options: TextOutboxOptions): TextOutbox {
  const { now = Date.now, rand = Math.random, storage = storedText } = options;
  let account: string | null = null;
  let items: TextOutboxItem[] = [];
  /** Sent, but not yet confirmed by the server. */
  let untaken: TextOutboxItem[] = [];
  /** The ids of all texts that this client has had; what else is stored waits in another tab. */
  const own = new Set<string>();
  let inFlight: string | null = null;
  let flight: Promise<unknown> = Promise.resolve();
  /** The ids of texts that are being edited or deleted. */
  let held: string[] = [];
  let running: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let wasOnline = false;
  let onlineSince = 0;

  const find = (id: string) => items.find((item) => item.id === id);
  const without = (list: TextOutboxItem[], id: string) => list.filter((item) => item.id !== id);
  const nextItems = () => firstOfEachChat(items).filter(({ id }) => !held.includes(id));

  function syncAccount(): boolean {
    const jid = options.account();
    const next = jid ? bareJid(jid) : null;
    if (next === account) return false;
    account = next;
    items = next ? loadOutbox(next, storage) : [];
    untaken = [];
    inFlight = null;
    for (const item of items) {
      own.add(item.id);
      options.ensureBubble(item);
    }
    publish();
    return true;
  }

  function save(): void {
    if (account) {
      const others = loadOutbox(account, storage).filter(({ id }) => !own.has(id));
      saveOutbox(account, [...others, ...items, ...untaken], storage);
    }
    publish();
  }

  function publish(): void {
    const isOnline = options.online();
    const phaseOf = (item: TextOutboxItem): OutboxPhase => {
      if (item.id === inFlight) return 'inflight';
      if (item.failed) return 'failed';
      return isOnline && item.attempts > 0 ? 'retrying' : 'waiting';
    };
    const phase = Object.fromEntries(items.map((item) => [item.id, phaseOf(item)]));
    if (!hasSameFields(useTextOutbox.getState().phase, phase)) useTextOutbox.setState({ phase });
  }

  function flushIn(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void outbox.flush(), delayMs);
  }

  function onChange(): void {
    const isOtherAccount = syncAccount();
    const isOnline = options.online();
    if (isOnline && !wasOnline) onlineSince = now();
    if (isOnline && (!wasOnline || isOtherAccount)) {
      // Not all clients of a household may come back in the same moment.
      flushIn(FIRST_FLUSH_MS + Math.round(rand() * FIRST_FLUSH_SPREAD_MS));
    }
    if (!isOnline) clearTimeout(timer);
    // The line has broken without those that are still here.
    if (!isOnline && wasOnline) items = items.map((item) => ({ ...item, breaks: 0 }));
    if (isOnline !== wasOnline && !isOtherAccount) publish();
    wasOnline = isOnline;
  }

  async function run(): Promise<void> {
    while (options.online()) {
      const [item] = dueItems(nextItems(), now());
      if (!item) return;
      const steadyAt = onlineSince + STEADY_LINE_MS;
      const mustWait = options.defer?.(item);
      if (mustWait || (isSuspect(item) && now() < steadyAt)) {
        const nextAt = mustWait ? now() + ROOM_DEFER_MS : steadyAt;
        items = upsertItem(items, { ...item, nextAt });
        continue;
      }
      const owner = account;
      inFlight = item.id;
      publish();
      const sending = send(item, owner);
      flight = sending;
      const wasCutOff = await sending;
      if (account !== owner) continue;
      inFlight = null;
      save();
      if (wasCutOff) return;
    }
  }

  /** Sends one text and notes what became of it; true when the line broke. */
  async function send(item: TextOutboxItem, owner: string | null): Promise<boolean> {
    const isStillQueued = () => account === owner && find(item.id) !== undefined;
    try {
      const { isTaken } = await options.transmit(item);
      const sent = { ...item, hasLeft: true };
      if (isStillQueued()) untaken.push(sent);
      if (account === owner) items = without(items, item.id);
      const settled = awaitTaken(sent, isTaken, owner);
      if (isSuspect(item) || fillsLine(untaken)) {
        save();
        await settled;
      }
      return false;
    } catch (error) {
      if (!isStillQueued()) return false;
      const text = error instanceof Error ? error.message : String(error);
      if (error instanceof StanzaTooLong) {
        put(giveUp(item, text));
        return false;
      }
      if (!options.online()) {
        put({ ...item, breaks: 0, error: text, nextAt: now() });
        return true;
      }
      const noted = noteFailure(item, text, now(), rand(), options.canWait?.(item, error));
      put(noted);
      if (noted.failed) items = items.map((other) => shortenWait(other, noted, now()));
      else options.onRetryLater?.(noted);
      return false;
    }
  }

  function put(item: TextOutboxItem): void {
    const [first] = items;
    items = upsertItem(items, item);
    if (item.failed) options.onFailed?.(item);
    if (first && !find(first.id)) options.onFailed?.({ ...first, error: 'Очередь переполнена' });
  }

  async function awaitTaken(
    item: TextOutboxItem,
    isTaken: Promise<boolean>,
    owner: string | null,
  ): Promise<void> {
    const wasTaken = await isTaken;
    if (account !== owner) {
      // The texts of an account that has left stay stored until it comes back.
      if (wasTaken && owner) {
        saveOutbox(owner, without(loadOutbox(owner, storage), item.id), storage);
      }
      return;
    }
    if (!untaken.includes(item)) return;
    untaken = untaken.filter((other) => other !== item);
    if (!wasTaken && options.onUntaken?.(item) !== false) put(noteBreak(item, now()));
    save();
    scheduleNext();
  }

  function scheduleNext(): void {
    clearTimeout(timer);
    const next = Math.min(...nextItems().map((item) => item.nextAt));
    if (running || !options.online() || !Number.isFinite(next)) return;
    flushIn(Math.max(0, next - now()));
  }

  const outbox: TextOutbox = {
    enqueue(item) {
      syncAccount();
      if (!account) return;
      own.add(item.id);
      put(item);
      save();
    },

    flush() {
      syncAccount();
      running ??= run().finally(() => {
        running = null;
        scheduleNext();
      });
      return running;
    },

    has: (id) => find(id) !== undefined,
    isPending: (id) => find(id) !== undefined || untaken.some((item) => item.id === id),
    items: () => [...items],

    retryNow(id) {
      syncAccount();
      const item = find(id);
      if (!item) return;
      items = upsertItem(items, resetItem(item, now()));
      save();
    },

    hurry() {
      syncAccount();
      items = items.map((item) => (item.failed ? item : { ...item, attempts: 0, nextAt: now() }));
      void outbox.flush();
    },

    noteArrived(id) {
      const at = untaken.findIndex((item) => item.id === id);
      if (at < 0 && !find(id)) return;
      // The server takes texts in the order in which they were sent.
      untaken = untaken.slice(at + 1);
      items = without(items, id);
      save();
    },

    async hold(id, change) {
      held = [...held, id];
      try {
        if (inFlight === id) await flight;
        const item = find(id);
        return await change(!item || item.hasLeft === true);
      } finally {
        held = held.toSpliced(held.indexOf(id), 1);
        scheduleNext();
      }
    },

    reword(id, body) {
      syncAccount();
      for (const item of [...items, ...untaken]) if (item.id === id) item.body = body;
      save();
    },

    drop(id) {
      syncAccount();
      const wasQueued = find(id) !== undefined;
      if (!wasQueued && !untaken.some((item) => item.id === id)) return 'none';
      items = without(items, id);
      untaken = without(untaken, id);
      save();
      return wasQueued ? (id === inFlight ? 'inflight' : 'queued') : 'none';
    },

    dropChat(jid) {
      syncAccount();
      const isOther = (item: TextOutboxItem) => bareJid(item.to) !== bareJid(jid);
      const kept = items.filter(isOther);
      const dropped = items.length - kept.length;
      const isUnchanged = dropped === 0 && untaken.every(isOther);
      if (isUnchanged) return 0;
      items = kept;
      untaken = untaken.filter(isOther);
      save();
      return dropped;
    },

    clear() {
      syncAccount();
      const dropped = [...items, ...untaken];
      items = [];
      untaken = [];
      clearTimeout(timer);
      save();
      return dropped;
    },

    stop() {
      unsubscribe?.();
      clearTimeout(timer);
      if (active === outbox) active = null;
    },
  };

  const unsubscribe = options.subscribe?.(onChange);
  active = outbox;
  onChange();
  return outbox;
}

/** Edits or deletes an own message; `hasLeft` is false for one that only waits in the queue. */
export function changeOwnText<Result>(
  id: string,
  change: (hasLeft: boolean) => Promise<Result>,
): Promise<Result> {
  return active ? active.hold(id, change) : change(true);
}

export function rewordQueuedText(id: string, body: string): void {
  active?.reword(id, body);
}

export function noteTextArrived(id: string): void {
  active?.noteArrived(id);
}

export function isPendingText(id: string): boolean {
  return active?.isPending(id) ?? false;
}

export function queueText(item: TextOutboxItem): void {
  active?.enqueue(item);
  void active?.flush();
}

export function dropQueuedText(id: string): DropResult {
  return active?.drop(id) ?? 'none';
}

export function dropQueuedChat(jid: string): number {
  return active?.dropChat(jid) ?? 0;
}

export function clearQueuedText(): TextOutboxItem[] {
  return active?.clear() ?? [];
}

export function hurryQueuedText(): void {
  active?.hurry();
}

export function flushActiveTextOutbox(): void {
  void active?.flush();
}
