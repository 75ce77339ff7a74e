import { create } from 'zustand';
import { type Account, perAccount, whileLoggedIn } from '../../chats/account';
import { useSession } from '../../chats/store';
import { nameUnconfirmed } from '../../chats/unconfirmed';
import type { BareJid } from '../../common/jid';
import { hasSameFields } from '../../common/record';
import { ROOM_RECIPIENTS_EVENT } from '../../omemo/room-recipients';
import { errorText } from '../../platform/failure';
import { StanzaTooLong } from '../../session/client';
import { getXmpp } from '../../session/runtime';
import { UploadError } from '../files/upload-error';
import {
  fillsLine,
  isReplacedBy,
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
  shownAs,
} from './outbox-items';
import { forgetFile } from './own-files';
import { showAgain, showFailed, showQueued, showRetry } from './own-message';
import { sendTarget } from './send-target';
import { canWait, mustWait, transmitText } from './transmit';
import { transmitChange } from './transmit-change';
import { uploadQueued } from './uploads';

const OUTBOX_MAX_ITEMS = 500;
const ROOM_DEFER_MS = 400;
/** A line that has stood so long doesn't break by itself in the next moment. */
const STEADY_LINE_MS = 3000;
const FIRST_FLUSH_MS = 300;
const FIRST_FLUSH_SPREAD_MS = 1200;

export type OutboxPhase = 'inflight' | 'failed' | 'retrying' | 'waiting';

/** "inflight": the text may still arrive. "none": it had been sent, or was never queued. */
export type DropResult = 'none' | 'inflight' | 'queued';

/** What it takes to send; tests bring their own. */
export interface Sending {
  /**
   * Hands the text to the connection; fails with a text for the user. `isTaken` tells later whether
   * the server got it, and a text that it did not get is sent again under its id.
   */
  transmit(item: OutboxItem): Promise<{ isTaken: Promise<boolean> }>;
  /** Uploads the file of an item. Gives its link, and the file's facts when they have changed. */
  upload(item: OutboxItem, signal: AbortSignal): Promise<Pick<OutgoingMessage, 'body' | 'file'>>;
  /** The server has the item, or the user has deleted it. */
  forgetFile(id: string): void;
  /** Whether no attempt can succeed yet. */
  mustWait(item: OutboxItem): boolean;
  /** Whether others may yet do what the item lacks, however often it has failed. */
  canWait(item: OutboxItem, error: unknown): boolean;
}

export interface TextOutbox {
  /** Account or connection may have changed. */
  follow(): void;
  /** Queues a message, also one that was there before. */
  enqueue(message: OutgoingMessage): void;
  /** Sends what is due; resolves when the running round has ended. */
  flush(): Promise<void>;
  find(id: string): Readonly<OutboxItem> | undefined;
  /** Nobody else can have the text yet. */
  isOnlyHere(id: string): boolean;
  /** Makes a message and its changes due at once, also after a failure; false without any. */
  retryNow(id: string): boolean;
  /** What the waiting texts lacked may be there now: sends them without regard to their pauses. */
  hurry(): void;
  /** Somebody has named the text, so it has arrived. */
  noteArrived(id: string): void;
  /**
   * Holds a text back while it is edited or deleted, so that nobody gets it afterwards as it was.
   * `hasLeft`: others may have it, and must be told.
   */
  hold<Result>(id: string, change: (hasLeft: boolean) => Promise<Result>): Promise<Result>;
  /**
   * Whether the user has edited that message here, and the edit comes after this one from elsewhere.
   * One that comes before it isn't sent any more.
   */
  overrules(edit: { id: string; at: number; targetId: string }): boolean;
  /** Changes the words of a text that is still to leave, or may have to leave once more. */
  reword(id: string, body: string): void;
  drop(id: string): DropResult;
  dropChat(jid: BareJid): number;
  /**
   * Ends everything, for this reason, and gives what was queued or isn't known to have arrived. Files
   * stay, failed, because their bytes are nowhere else; but each only once. Changes go on waiting.
   */
  giveUp(reason: string): readonly OutboxItem[];
  /** The account has left. Its texts stay stored until it comes back. */
  stop(): void;
}

/** How far each message is that waits to leave, or to be changed for others. */
export const useTextOutbox = create<{ phase: Readonly<Record<string, OutboxPhase>> }>()(() => ({
  phase: {},
}));

const TO_SERVER: Sending = {
  transmit: (item) => (item.change ? transmitChange(item, item.change) : transmitText(item)),
  upload: uploadQueued,
  forgetFile: (id) => void forgetFile(id),
  mustWait,
  canWait,
};

/** Whatever the current account has written and the server doesn't have yet. */
export const textOutbox = perAccount((account) => createTextOutbox(account));

whileLoggedIn(() => textOutbox().stop);
useSession.subscribe(() => textOutbox().follow());
// What was written in a new group waits for somebody who may read it.
window.addEventListener(ROOM_RECIPIENTS_EVENT, () => textOutbox().hurry());

/**
 * The queue of one account. It sends one text at a time in the order of writing, and keeps each until
 * the server has it, over outages and restarts.
 */
export function createTextOutbox(account: Account, sending: Sending = TO_SERVER): TextOutbox {
  /** In the order in which they came, those that were sent last and in the order of sending. */
  let items: readonly OutboxItem[] = loadOutbox(account.jid);
  /** The ids of all texts that this client has had; what else is stored waits in another tab. */
  const own = new Set(items.map(({ id }) => id));
  /** Ends with the attempt that is being made. */
  let flight: Promise<void> = Promise.resolve();
  /** Uploads go on beside everything else, one in each chat. */
  const uploads = new Map<OutboxItem, AbortController>();
  let running: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isShown = false;
  let isStopped = false;
  let wasOnline = false;
  let onlineSince = 0;

  const find = (id: string) => items.find((item) => item.id === id);
  const isOnline = () =>
    !isStopped && useSession.getState().conn === 'online' && getXmpp() !== null;

  function save(): void {
    const others = loadOutbox(account.jid).filter(({ id }) => !own.has(id));
    saveOutbox(account.jid, [...others, ...items]);
    publish();
  }

  function publish(): void {
    nameUnconfirmed(
      items.map((item) => (item.change?.kind === 'retract' ? shownAs(item) : item.id)),
    );
    const phaseOf = ({ phase, attempts }: OutboxItem): OutboxPhase => {
      if (phase === 'sending' || phase === 'uploading') return 'inflight';
      if (phase === 'failed') return 'failed';
      return isOnline() && attempts > 0 ? 'retrying' : 'waiting';
    };
    const queued = items.filter((item) => item.phase !== 'sent' && item.change?.kind !== 'react');
    const phase = Object.fromEntries(queued.map((item) => [shownAs(item), phaseOf(item)]));
    if (!hasSameFields(useTextOutbox.getState().phase, phase)) useTextOutbox.setState({ phase });
  }

  function flushIn(delayMs: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void outbox.flush(), delayMs);
  }

  async function run(): Promise<void> {
    while (isOnline()) {
      for (const item of items) noteOnline(item, Date.now());
      const next = nextItems(items).find(({ dueAt }) => dueAt <= Date.now());
      if (!next) return;
      const { item } = next;
      const steadyAt = onlineSince + STEADY_LINE_MS;
      if (sending.mustWait(item)) {
        item.nextAt = Date.now() + ROOM_DEFER_MS;
      } else if (isSuspect(item) && Date.now() < steadyAt) {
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
      const uploaded = await sending.upload(item, stop.signal);
      stop.signal.throwIfAborted();
      renew(item, Date.now());
      const file = { ...item.file, ...uploaded.file, uploadedAt: Date.now() };
      Object.assign(item, { body: uploaded.body, file });
      save();
    } catch (error) {
      if (!stop.signal.aborted) noteError(item, error);
    }
    if (uploads.get(item) === stop) uploads.delete(item);
    scheduleNext();
  }

  /** Sends one text and notes what became of it. */
  async function send(item: OutboxItem): Promise<void> {
    item.phase = 'sending';
    publish();
    try {
      const { isTaken } = await sending.transmit(item);
      const settled = awaitTaken(item, isTaken);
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
    item.isRefused = error instanceof UploadError && error.isRefusal;
    if (error instanceof LinkTooOld) {
      Object.assign(item, { phase: 'waiting', body: '' });
    } else if (isHopeless(error)) {
      item.phase = 'failed';
    } else if (isOnline()) {
      noteFailure(item, Date.now(), sending.canWait(item, error));
      if (item.phase === 'failed') shortenWait(items, item, Date.now());
      else showRetry(item);
    } else {
      Object.assign(item, { phase: 'waiting', breaks: 0, nextAt: Date.now() });
    }
    if (item.phase === 'failed') showFailed(item);
    save();
  }

  async function awaitTaken(item: OutboxItem, isTaken: Promise<boolean>): Promise<void> {
    const leftAt = Date.now();
    const wasTaken = await isTaken;
    if (isStopped) {
      const left = loadOutbox(account.jid).filter(({ id }) => id !== item.id);
      if (wasTaken) saveOutbox(account.jid, left);
      return;
    }
    if (!items.includes(item)) return;
    const isUnconfirmed = item.phase === 'sent';
    if (wasTaken || (isUnconfirmed && !showAgain(item))) {
      finish([item]);
    } else if (isUnconfirmed) {
      noteBreak(item, leftAt, Date.now());
      if (item.phase === 'failed') showFailed(item);
      save();
    }
    scheduleNext();
  }

  /** The server has them. */
  function finish(done: readonly OutboxItem[]): void {
    remove(done);
    const { deleteMessageLocal } = useSession.getState();
    for (const { to, change } of done) {
      if (change?.kind === 'retract') deleteMessageLocal(to, change.targetId);
    }
  }

  function remove(gone: readonly OutboxItem[]): void {
    if (gone.length === 0) return;
    items = items.filter((item) => !gone.includes(item));
    for (const item of gone) {
      uploads.get(item)?.abort();
      if (item.file) sending.forgetFile(item.id);
    }
    save();
  }

  function scheduleNext(): void {
    clearTimeout(timer);
    const next = Math.min(...nextItems(items).map(({ dueAt }) => dueAt));
    if (running || !isOnline() || !Number.isFinite(next)) return;
    flushIn(Math.max(0, next - Date.now()));
  }

  const outbox: TextOutbox = {
    follow() {
      if (!isShown) {
        isShown = true;
        for (const item of items) void showQueued(item);
        publish();
      }
      if (isOnline() === wasOnline) return;
      wasOnline = !wasOnline;
      if (wasOnline) {
        onlineSince = Date.now();
        // Not all clients of a household may come back in the same moment.
        flushIn(FIRST_FLUSH_MS + Math.round(Math.random() * FIRST_FLUSH_SPREAD_MS));
      } else {
        clearTimeout(timer);
        // The line has broken without those that are still here.
        for (const item of items) if (item.phase !== 'sent') item.breaks = 0;
      }
      publish();
    },

    enqueue(message) {
      if (!account.jid) return;
      own.add(message.id);
      const item: OutboxItem = { ...message, phase: 'waiting', attempts: 0, nextAt: 0 };
      remove(items.filter((other) => isReplacedBy(other, item)));
      items = [...items.filter(({ id }) => id !== item.id), item];
      const [first] = items;
      if (first && items.length > OUTBOX_MAX_ITEMS) {
        remove([first]);
        showFailed({ ...first, error: 'Очередь переполнена' });
      }
      save();
    },

    flush() {
      running ??= run().finally(() => {
        running = null;
        scheduleNext();
      });
      return running;
    },

    find,

    isOnlyHere(id) {
      const item = find(id);
      return item !== undefined && !item.hasLeft && item.phase !== 'sending';
    },

    retryNow(id) {
      const waiting = items.filter((item) => shownAs(item) === id && item.phase !== 'sent');
      for (const item of waiting) renew(item, Date.now());
      if (waiting.length > 0) save();
      return waiting.length > 0;
    },

    hurry() {
      for (const item of items) Object.assign(item, { attempts: 0, nextAt: Date.now() });
      void outbox.flush();
    },

    noteArrived(id) {
      const named = find(id);
      // The server takes texts in the order in which they were sent.
      const sent = items.filter(({ phase }) => phase === 'sent');
      if (named) finish([named, ...sent.slice(0, sent.indexOf(named) + 1)]);
    },

    overrules({ id, at, targetId }) {
      const own = items.find(
        ({ change }) => change?.kind === 'edit' && change.targetId === targetId,
      );
      if (!own || own.id === id) return false;
      // The server has taken it after the other one, or would have said so before.
      if (own.phase === 'sending' || own.phase === 'sent' || at <= own.ts) return true;
      remove([own]);
      return false;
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
      const item = find(id);
      if (!item) return;
      item.body = body;
      save();
    },

    drop(id) {
      const item = find(id);
      if (!item) return 'none';
      remove([item]);
      if (item.phase === 'sent') return 'none';
      return item.phase === 'sending' ? 'inflight' : 'queued';
    },

    dropChat(jid) {
      const { isGroup } = sendTarget(jid);
      // Whoever empties a chat still wants the others to lose what was deleted before.
      const gone = items.filter(({ to, change }) => to === jid && (isGroup || !change));
      remove(gone);
      return gone.filter(({ phase }) => phase !== 'sent').length;
    },

    giveUp(reason) {
      clearTimeout(timer);
      const left = items.filter(({ change }) => !change);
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
      isStopped = true;
      clearTimeout(timer);
      for (const upload of uploads.values()) upload.abort();
      items = [];
      publish();
    },
  };
  return outbox;
}

/** Every further try would end in the same way. */
function isHopeless(error: unknown): boolean {
  return error instanceof StanzaTooLong || (error instanceof UploadError && error.permanent);
}
