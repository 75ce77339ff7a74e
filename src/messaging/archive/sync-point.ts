import { isFuture } from '../../chats/server-clock';
import type { XmlElement } from '../../chats/stanza';
import { bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { readStoredJson, storedText } from '../../platform/stored-text';
import { type SessionGuard, sessionGuard } from '../../session/guard';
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
  /** Nothing is missing between the stored point and its live messages. */
  isComplete: boolean;
  /** A message that came live has to be fetched again, and whatever follows it. */
  isFrozen: boolean;
  /** The live messages that came before that. */
  held: MamSyncPoint;
  caughtUp: Promise<void>;
  end(): void;
}

let connection: Connection | null = null;

export function readMamSyncPoint(account: string): MamSyncPoint {
  const stored = readStoredJson(storedText, storageKey(account));
  if (!isRecord(stored)) return {};
  const { lastId, lastTs } = stored;
  return {
    ...(typeof lastId === 'string' && lastId && { lastId }),
    // With a time that is still to come, nothing would be new any more.
    ...(typeof lastTs === 'number' && !isFuture(lastTs) && { lastTs }),
  };
}

/**
 * Moves the point forward once everything that has been taken in until now is on the disk. What a
 * crash takes along is then fetched again.
 */
export async function advanceMamSyncPoint(account: string, update: MamSyncPoint): Promise<void> {
  if (!(await isHistoryStored())) return;
  const point = mergeMamSyncPoint(readMamSyncPoint(account), update);
  if (point.lastId || point.lastTs) storedText.write(storageKey(account), JSON.stringify(point));
}

/** A live message. Behind it there may be older ones that this connection has yet to fetch. */
export function noteLiveMessage(account: string, message: XmlElement, lastTs: number): void {
  const point: MamSyncPoint = { lastId: archiveStanzaId(message, account), lastTs };
  const current = currentConnection();
  if (current.isFrozen) return;
  if (current.isComplete) void advanceMamSyncPoint(account, point);
  else current.held = mergeMamSyncPoint(current.held, point);
}

/** A live message found no keys, so the next connection asks for it again. */
export function freezeSyncPoint(): void {
  currentConnection().isFrozen = true;
}

/** The catch-up of this connection has ended; `isComplete` when nothing is missing any more. */
export async function noteCatchUpEnd(account: string, isComplete: boolean): Promise<void> {
  const current = currentConnection();
  current.end();
  if (!isComplete || !(await isHistoryStored())) return;
  current.isComplete = true;
  await advanceMamSyncPoint(account, current.held);
}

/** Resolves when the first round of this connection's catch-up is over, whatever its outcome. */
export function whenCaughtUp(): Promise<void> {
  return currentConnection().caughtUp;
}

function currentConnection(): Connection {
  if (connection?.guard.current()) return connection;
  let end = () => {};
  const caughtUp = new Promise<void>((resolve) => {
    end = resolve;
  });
  setTimeout(end, CATCH_UP_LIMIT_MS);
  const guard = sessionGuard();
  connection = { guard, isComplete: false, isFrozen: false, held: {}, caughtUp, end };
  return connection;
}

/** The point only moves forward in time. */
function mergeMamSyncPoint(stored: MamSyncPoint, update: MamSyncPoint): MamSyncPoint {
  const [storedTs, updateTs] = [stored.lastTs ?? 0, update.lastTs ?? 0];
  if (updateTs < storedTs) return stored;
  const lastId = update.lastId ?? stored.lastId;
  return { ...(lastId && { lastId }), ...(updateTs && { lastTs: updateTs }) };
}

/** The id under which the account's own archive keeps a message; others' ids mean nothing there. */
function archiveStanzaId(message: XmlElement, account: string): string | undefined {
  return stanzaIdsOf(message)?.find(({ by }) => by === bareJid(account))?.id;
}

function storageKey(account: string): string {
  return `ruredazidar-mam-sync:${bareJid(account)}`;
}
