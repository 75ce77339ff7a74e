import { getBridge } from '../../bridge/bridge';
import { isNativeAndroid } from '../../bridge/mobile';
import { currentAccount, perAccount } from '../../chats/account';
import { noteFirstLook } from '../../chats/first-look';
import { isFuture, serverNow } from '../../chats/server-clock';
import type { XmlElement } from '../../chats/stanza';
import { isRecord } from '../../common/record';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { lastHeardAt } from '../../session/keep-alive';
import { stanzaIdsOf } from '../receiving/stanza-readers';
import { isHistoryStored } from './history';

/** Nobody waits longer for a catch-up, which may itself wait for keys. */
const CATCH_UP_LIMIT_MS = 60_000;

/** Up to where this device knows the account's archive. */
export interface MamSyncPoint {
  /** Archive id of the newest message between people that was taken in. */
  lastId?: string;
  lastTs?: number;
}

/** What one connection knows about the messages before it. */
interface Connection {
  guard: SessionGuard;
  /** The stored point when it began. */
  start: MamSyncPoint;
  /** When everything had come, if it has. */
  completeAt: number;
  /** Nothing is missing between the stored point and its live messages. */
  isComplete: boolean;
  /** A message that came live has to be fetched again, and whatever follows it. */
  isFrozen: boolean;
  /** An own text and another's were on their way at once; the next connection reads both in their order. */
  hasCrossed: boolean;
  /** What the archive calls the last message before that. */
  lastId: string | undefined;
  /** The live messages that came before that. */
  held: MamSyncPoint;
  caughtUp: Promise<void>;
  isCaughtUp: boolean;
  end(): void;
}

const storedPoint = perAccount(({ record }) => record('ruredazidar-mam-sync:', readPoint));
let connection: Connection | null = null;

export function readMamSyncPoint(stored = storedPoint()): MamSyncPoint {
  const { lastTs, ...point } = stored.read();
  // With a time that is still to come, nothing would be new any more.
  return lastTs === undefined || isFuture(lastTs) ? point : { ...point, lastTs };
}

/**
 * Moves the point forward once everything that has been taken in until now is on the disk. What a
 * crash takes along is then fetched again.
 */
export async function advanceMamSyncPoint(update: MamSyncPoint): Promise<void> {
  const stored = storedPoint();
  if (!(await isHistoryStored())) return;
  const point = mergeMamSyncPoint(readMamSyncPoint(stored), update);
  // A phone puts the chats on its disk some seconds after it has taken them. If it goes off before,
  // the point must not be ahead of them.
  if (point.lastId || point.lastTs) stored.write(point, isNativeAndroid());
}

/**
 * A live message. Behind it there may be older ones that this connection has yet to fetch. `hasCrossed`:
 * only the archive knows whether the server had it before the last own text.
 */
export function noteLiveMessage(message: XmlElement, lastTs: number, hasCrossed: boolean): void {
  const current = currentConnection();
  // Without a host the next start takes the whole order from the archive.
  current.hasCrossed ||= hasCrossed && getBridge().historyPut !== undefined;
  if (current.isFrozen) return;
  if (!current.hasCrossed || !current.lastId) current.lastId = archiveStanzaId(message);
  const point = { lastId: current.lastId, lastTs };
  if (current.isComplete) void advanceMamSyncPoint(point);
  else current.held = mergeMamSyncPoint(current.held, point);
}

/** A live message found no keys, so the next connection asks for it again. */
export function freezeSyncPoint(): void {
  currentConnection().isFrozen = true;
}

/** The catch-up of this connection has ended; `isComplete` when nothing is missing any more. */
export async function noteCatchUpEnd(isComplete: boolean): Promise<void> {
  const current = currentConnection();
  current.end();
  if (!isComplete || !(await isHistoryStored()) || !current.guard.current()) return;
  current.isComplete = true;
  current.completeAt = serverNow();
  await advanceMamSyncPoint(current.held);
}

/** Resolves when the first round of this connection's catch-up is over, whatever its outcome. */
export function whenCaughtUp(): Promise<void> {
  return currentConnection().caughtUp;
}

export function isCaughtUp(): boolean {
  return currentConnection().isCaughtUp;
}

/**
 * Nothing that comes now was sent before this, whatever its sender says: what the server has kept
 * comes at the beginning of a connection, and one that has slept is behind by no more than its sleep.
 */
export function newsBeginAt(): number {
  const { isComplete, completeAt, start } = currentConnection();
  return isComplete ? Math.max(completeAt, lastHeardAt()) : (start.lastTs ?? 0);
}

/** The server has nothing kept for this device any more. */
export function hasWholePast(): boolean {
  return currentConnection().isComplete;
}

/** Online step, before there are messages: a device that is new here has missed nothing yet. */
export function noteFirstConnection(): void {
  const { lastId, lastTs } = syncPointAtStart();
  noteFirstLook(!lastId && !lastTs);
}

/** From where on this connection has to ask the archive. */
export function syncPointAtStart(): MamSyncPoint {
  return currentConnection().start;
}

function currentConnection(): Connection {
  if (connection?.guard.current()) return connection;
  let resolve = () => {};
  const caughtUp = new Promise<void>((end) => {
    resolve = end;
  });
  const start = readMamSyncPoint();
  const current: Connection = {
    guard: sessionGuard(),
    start,
    completeAt: 0,
    isComplete: false,
    isFrozen: false,
    hasCrossed: false,
    lastId: start.lastId,
    held: {},
    caughtUp,
    isCaughtUp: false,
    end() {
      current.isCaughtUp = true;
      resolve();
    },
  };
  setTimeout(current.end, CATCH_UP_LIMIT_MS);
  connection = current;
  return current;
}

/** The point only moves forward in time. */
function mergeMamSyncPoint(stored: MamSyncPoint, update: MamSyncPoint): MamSyncPoint {
  const [storedTs, updateTs] = [stored.lastTs ?? 0, update.lastTs ?? 0];
  if (updateTs < storedTs) return stored;
  const lastId = update.lastId ?? stored.lastId;
  return { ...(lastId && { lastId }), ...(updateTs && { lastTs: updateTs }) };
}

/** The id under which the account's own archive keeps a message; others' ids mean nothing there. */
function archiveStanzaId(message: XmlElement): string | undefined {
  return stanzaIdsOf(message)?.find(({ by }) => by === currentAccount().jid)?.id;
}

function readPoint(stored: unknown): MamSyncPoint {
  const { lastId, lastTs } = isRecord(stored) ? stored : {};
  return {
    ...(typeof lastId === 'string' && lastId && { lastId }),
    ...(typeof lastTs === 'number' && { lastTs }),
  };
}
