import { create } from 'zustand';
import { nameUnconfirmed } from '../../chats/unconfirmed';
import type { BareJid } from '../../common/jid';
import { hasSameFields } from '../../common/record';
import { errorText } from '../../platform/failure';
import { StanzaTooLong } from '../../session/client';
import { UploadError } from '../files/upload-error';
import { becomeActive, leaveActive } from './active-outbox';
import {
  fillsLine,
  isSuspect,
  LinkTooOld,
  loadOutbox,
  needsUpload,
  nextItems,
  noteBreak,
  noteFailure,
  noteOnline,
  type OutboxItem,
  type OutgoingMessage,
  renew,
  saveOutbox,
  shortenWait,
} from './outbox-items';

const OUTBOX_MAX_ITEMS = 500;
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
  account(): BareJid | null;
  /** Shows the own message of an item that was stored by an earlier run. */
  ensureBubble(item: OutboxItem): void;
  /**
   * Hands the text to the connection; fails with a text for the user. `isTaken` tells later whether
   * the server got it, and a text that it did not get is sent again under its id.
   */
  transmit(item: OutboxItem): Promise<{ isTaken: Promise<boolean> }>;
  /** Uploads the file of an item. Gives its link, and the file's facts when they have changed. */
  upload?(item: OutboxItem, signal: AbortSignal): Promise<Pick<OutgoingMessage, 'body' | 'file'>>;
  /** The server has the item, or the user has deleted it. */
  forgetFile?(id: string): void;
  /** Whether the item has to wait for its room. */
  defer?(item: OutboxItem): boolean;
  /** Whether others may yet do what the item lacks, however often it has failed. */
  canWait?(item: OutboxItem, error: unknown): boolean;
  onFailed?(item: OutboxItem): void;
  onRetryLater?(item: OutboxItem): void;
  /** The line broke before the server took the text; false when it is known to have arrived. */
  onUntaken?(item: OutboxItem): boolean;
  /** Calls the listener when account or connection may have changed; gives the end of that. */
  subscribe?(listener: () => void): () => void;
  now?(): number;
  rand?(): number;
}

export interface TextOutbox {
  /** Queues a message, also one that was there before. */
  enqueue(message: OutgoingMessage): void;
  /** Sends what is due; resolves when the running round has ended. */
  flush(): Promise<void>;
  find(id: string): Readonly<OutboxItem> | undefined;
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
  dropChat(jid: BareJid): number;
  /**
   * Ends everything, for this reason, and gives what was queued or isn't known to have arrived. Files
   * stay, failed, because their bytes are nowhere else; but each only once.
   */
  giveUp(reason: string): readonly OutboxItem[];
  stop(): void;
}

/** How far each queued text is, by message id. */
export const useTextOutbox = create<{ phase: Readonly<Record<string, OutboxPhase>> }>()(() => ({
  phase: {},
}));

/**
 * The queue of one client. It follows the account, sends one text at a time in the order of writing,
 * and keeps each until the server has it, over outages and restarts.
 */
export function createTextOutbox(options: TextOutboxOptions): TextOutbox {
  const { now = Date.now, rand = Math.random } = options;
  let account: BareJid | null = null;
  /** In the order in which they came, those that were sent last and in the order of sending. */
  let items: readonly OutboxItem[] = [];
  /** The ids of all texts that this client has had; what else is stored waits in another tab. */
  const own = new Set<string>();
  /** Ends with the attempt that is being made. */
  let flight: Promise<void> = Promise.resolve();
  /** Uploads go on beside everything else, one in each chat. */
  const uploads = new Map<OutboxItem, AbortController>();
  let running: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let wasOnline = false;
  let onlineSince = 0;

  const find = (id: string) => items.find((item) => item.id === id);

  function syncAccount(): boolean {
    const next = options.account();
    if (next === account) return false;
    account = next;
    for (const upload of uploads.values()) upload.abort();
    items = next ? loadOutbox(next) : [];
    for (const item of items) {
      own.add(item.id);
      options.ensureBubble(item);
    }
    publish();
    return true;
  }

  function save(): void {
    if (account) {
      const others = loadOutbox(account).filter(({ id }) => !own.has(id));
      saveOutbox(account, [...others, ...items]);
    }
    publish();
  }

  function publish(): void {
    nameUnconfirmed(items.map(({ id }) => id));
    const isOnline = options.online();
    const phaseOf = ({ phase, attempts }: OutboxItem): OutboxPhase => {
      if (phase === 'sending' || phase === 'uploading') return 'inflight';
      if (phase === 'failed') return 'failed';
      return isOnline && attempts > 0 ? 'retrying' : 'waiting';
    };
    const queued = items.filter((item) => item.phase !== 'sent');
    const phase = Object.fromEntries(queued.map((item) => [item.id, phaseOf(item)]));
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
    if (!isOnline && wasOnline) {
      // The line has broken without those that are still here.
      for (const item of items) if (item.phase !== 'sent') item.breaks = 0;
    }
    if (isOnline !== wasOnline && !isOtherAccount) publish();
    wasOnline = isOnline;
  }

  async function run(): Promise<void> {
    while (options.online()) {
      for (const item of items) noteOnline(item, now());
      const next = nextItems(items).find(({ dueAt }) => dueAt <= now());
      if (!next) return;
      const { item } = next;
      const steadyAt = onlineSince + STEADY_LINE_MS;
      if (options.defer?.(item)) {
        item.nextAt = now() + ROOM_DEFER_MS;
      } else if (isSuspect(item) && now() < steadyAt) {
        item.nextAt = steadyAt;
      } else if (needsUpload(item)) {
        void upload(item);
      } else {
        flight = send(item);
        await flight;
      }
    }
  }

  async function upload(item: OutboxItem): Promise<void> {
    const stop = new AbortController();
    uploads.set(item, stop);
    item.phase = 'uploading';
    publish();
    try {
      const uploaded = await options.upload?.(item, stop.signal);
      stop.signal.throwIfAborted();
      renew(item, now());
      const file = { ...item.file, ...uploaded?.file, uploadedAt: now() };
      Object.assign(item, { body: uploaded?.body, file });
      save();
    } catch (error) {
      if (!stop.signal.aborted) noteError(item, error);
    }
    if (uploads.get(item) === stop) uploads.delete(item);
    scheduleNext();
  }

  /** Sends one text and notes what became of it. */
  async function send(item: OutboxItem): Promise<void> {
    const owner = account;
    item.phase = 'sending';
    publish();
    try {
      const { isTaken } = await options.transmit(item);
      const settled = awaitTaken(item, isTaken, owner);
      if (!items.includes(item)) return;
      Object.assign(item, { phase: 'sent', hasLeft: true });
      items = [...items.filter((other) => other !== item), item];
      save();
      if (isSuspect(item) || fillsLine(items)) await settled;
    } catch (error) {
      if (items.includes(item) && item.phase === 'sending') noteError(item, error);
    }
  }

  function noteError(item: OutboxItem, error: unknown): void {
    item.error = errorText(error);
    if (error instanceof LinkTooOld) {
      Object.assign(item, { phase: 'waiting', body: '' });
    } else if (isHopeless(error)) {
      item.phase = 'failed';
    } else if (options.online()) {
      noteFailure(item, now(), rand(), options.canWait?.(item, error));
      if (item.phase === 'failed') shortenWait(items, item, now());
      else options.onRetryLater?.(item);
    } else {
      Object.assign(item, { phase: 'waiting', breaks: 0, nextAt: now() });
    }
    tellFailure(item);
    save();
  }

  function tellFailure(item: OutboxItem): void {
    if (item.phase === 'failed') options.onFailed?.(item);
  }

  async function awaitTaken(
    item: OutboxItem,
    isTaken: Promise<boolean>,
    owner: BareJid | null,
  ): Promise<void> {
    const wasTaken = await isTaken;
    if (account !== owner) {
      // The texts of an account that has left stay stored until it comes back.
      if (wasTaken && owner) {
        const left = loadOutbox(owner).filter(({ id }) => id !== item.id);
        saveOutbox(owner, left);
      }
      return;
    }
    if (!items.includes(item)) return;
    const isUnconfirmed = item.phase === 'sent';
    if (wasTaken || (isUnconfirmed && options.onUntaken?.(item) === false)) {
      remove([item]);
    } else if (isUnconfirmed) {
      noteBreak(item, now());
      tellFailure(item);
      save();
    }
    scheduleNext();
  }

  function remove(gone: readonly OutboxItem[]): void {
    if (gone.length === 0) return;
    items = items.filter((item) => !gone.includes(item));
    for (const item of gone) {
      uploads.get(item)?.abort();
      if (item.file) options.forgetFile?.(item.id);
    }
    save();
  }

  function scheduleNext(): void {
    clearTimeout(timer);
    const next = Math.min(...nextItems(items).map(({ dueAt }) => dueAt));
    if (running || !options.online() || !Number.isFinite(next)) return;
    flushIn(Math.max(0, next - now()));
  }

  const outbox: TextOutbox = {
    enqueue(message) {
      syncAccount();
      if (!account) return;
      own.add(message.id);
      const item: OutboxItem = { ...message, phase: 'waiting', attempts: 0, nextAt: 0 };
      items = [...items.filter(({ id }) => id !== message.id), item];
      const [first] = items;
      if (first && items.length > OUTBOX_MAX_ITEMS) {
        remove([first]);
        options.onFailed?.({ ...first, error: 'Очередь переполнена' });
      }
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

    find,

    retryNow(id) {
      syncAccount();
      const item = find(id);
      if (!item) return;
      renew(item, now());
      save();
    },

    hurry() {
      syncAccount();
      for (const item of items) Object.assign(item, { attempts: 0, nextAt: now() });
      void outbox.flush();
    },

    noteArrived(id) {
      const named = find(id);
      // The server takes texts in the order in which they were sent.
      const sent = items.filter(({ phase }) => phase === 'sent');
      if (named) remove([named, ...sent.slice(0, sent.indexOf(named) + 1)]);
    },

    async hold(id, change) {
      if (find(id)?.phase === 'sending') await flight;
      const item = find(id);
      if (item) uploads.get(item)?.abort();
      if (item?.phase === 'waiting' || item?.phase === 'uploading') item.phase = 'held';
      try {
        return await change(!item || item.hasLeft === true);
      } finally {
        if (item?.phase === 'held') item.phase = 'waiting';
        scheduleNext();
      }
    },

    reword(id, body) {
      syncAccount();
      const item = find(id);
      if (!item) return;
      item.body = body;
      save();
    },

    drop(id) {
      syncAccount();
      const item = find(id);
      if (!item) return 'none';
      remove([item]);
      if (item.phase === 'sent') return 'none';
      return item.phase === 'sending' ? 'inflight' : 'queued';
    },

    dropChat(jid) {
      syncAccount();
      const gone = items.filter(({ to }) => to === jid);
      remove(gone);
      return gone.filter(({ phase }) => phase !== 'sent').length;
    },

    giveUp(reason) {
      syncAccount();
      clearTimeout(timer);
      const left = items;
      const kept = left.filter(({ file, phase }) => file && phase !== 'failed');
      remove(left.filter((item) => !kept.includes(item)));
      for (const item of kept) {
        uploads.get(item)?.abort();
        Object.assign(item, { phase: 'failed', error: reason });
      }
      save();
      return left;
    },

    stop() {
      unsubscribe?.();
      clearTimeout(timer);
      leaveActive(outbox);
    },
  };

  const unsubscribe = options.subscribe?.(onChange);
  becomeActive(outbox);
  onChange();
  return outbox;
}

/** Every further try would end in the same way. */
function isHopeless(error: unknown): boolean {
  return error instanceof StanzaTooLong || (error instanceof UploadError && error.permanent);
}
