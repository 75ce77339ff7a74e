import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { readStoredJson, storedText } from '../platform/stored-text';
import { isCabinJid } from './conversation';
import { messageIds } from './message-ids';
import type { ChatKind, ChatMessage, Contact } from './types';

const NO_RETURN_MAX = 500;
const NO_RETURN_IDS_MAX = 60;
/** How far this device's clock may run ahead of the server's. */
const NO_RETURN_SKEW_MS = 60_000;

const STORAGE_PREFIX = 'orvanta.noReturn.v1:';

/**
 * Remembers that the user deleted a chat from this device: archive copies of its old messages must
 * not bring it back, a new message must.
 */
export interface NoReturnEntry {
  /** Messages up to this time are old. */
  at: number;
  /** `at` is this device's clock, not an archive time. */
  dev?: true;
  /** Ids of the newest live messages, whose archive copies may carry a later time than `at`. */
  ids?: string[];
}

export type NoReturnVerdict = 'pass' | 'drop' | 'unhide';

let loadedAccount: string | null = null;
let loaded = new Map<string, NoReturnEntry>();
let catchingUp = false;

/** While the archive catch-up runs, an archive time says nothing about what is still to come. */
export function setNoReturnCatchUp(running: boolean): void {
  catchingUp = running;
}

export function isNoReturnCatchUp(): boolean {
  return catchingUp;
}

/** Only chats between two people stay away; rooms are left instead. */
export function canNoReturn(
  account: string,
  jid: string,
  contactOrKind?: Contact | ChatKind,
): boolean {
  const contact = typeof contactOrKind === 'object' ? contactOrKind : undefined;
  const kind = typeof contactOrKind === 'object' ? contactOrKind.kind : contactOrKind;
  return (
    jid.includes('@') &&
    (kind ?? 'chat') === 'chat' &&
    !contact?.mucNick &&
    !isCabinJid(jid) &&
    bareJid(jid) !== bareJid(account)
  );
}

/** Where the chat's past ends, from its messages in the order of time. */
export function noReturnBoundary(
  messages: readonly ChatMessage[],
  now = Date.now(),
  catchUp = false,
): NoReturnEntry {
  let archiveTime: number | null = null;
  for (const { fromArchive, ts } of messages) {
    if (fromArchive && Number.isFinite(ts)) archiveTime = Math.max(archiveTime ?? ts, ts);
  }
  const ids = new Set<string>();
  for (let index = messages.length - 1; index >= 0 && ids.size < NO_RETURN_IDS_MAX; index--) {
    const message = messages[index];
    if (!message || message.fromArchive || message.mine) continue;
    for (const id of messageIds(message)) ids.add(id);
  }
  const useDeviceTime = archiveTime === null || (catchUp && now > archiveTime);
  const boundary: NoReturnEntry =
    useDeviceTime || archiveTime === null ? { at: now, dev: true } : { at: archiveTime };
  if (ids.size > 0) boundary.ids = [...ids].slice(0, NO_RETURN_IDS_MAX);
  return boundary;
}

/** Whether a message for a deleted chat is old ("drop") or brings the chat back ("unhide"). */
export function noReturnVerdict(
  entry: NoReturnEntry | number | undefined,
  message: ChatMessage,
): NoReturnVerdict {
  if (entry === undefined) return 'pass';
  if (message.mine) return 'drop';
  if (!message.fromArchive) return 'unhide';
  const { at, dev, ids } = typeof entry === 'number' ? deviceBoundary(entry) : entry;
  if (ids && messageIds(message).some((id) => ids.includes(id))) return 'drop';
  const limit = dev ? at + NO_RETURN_SKEW_MS : at;
  return Number.isFinite(message.ts) && message.ts > limit ? 'unhide' : 'drop';
}

export function noReturnEntry(account: string | null, jid: string): NoReturnEntry | undefined {
  return account ? markersOf(account).get(bareJid(jid)) : undefined;
}

export function noReturnAt(account: string | null, jid: string): number | undefined {
  return noReturnEntry(account, jid)?.at;
}

export function addNoReturn(
  account: string | null,
  jid: string,
  boundary: NoReturnEntry | number = Date.now(),
): void {
  if (!account) return;
  const markers = new Map(markersOf(account));
  markers.set(bareJid(jid), typeof boundary === 'number' ? deviceBoundary(boundary) : boundary);
  store(account, markers);
}

export function removeNoReturn(account: string | null, jid: string): void {
  if (!noReturnEntry(account, jid) || !account) return;
  const markers = new Map(markersOf(account));
  markers.delete(bareJid(jid));
  store(account, markers);
}

function deviceBoundary(at: number): NoReturnEntry {
  return { at, dev: true };
}

function markersOf(account: string): ReadonlyMap<string, NoReturnEntry> {
  const bare = bareJid(account);
  if (bare !== loadedAccount) {
    loaded = readMarkers(readStoredJson(storedText, STORAGE_PREFIX + bare));
    loadedAccount = bare;
  }
  return loaded;
}

function store(account: string, markers: ReadonlyMap<string, NoReturnEntry>): void {
  const newest = [...markers].sort(([, a], [, b]) => b.at - a.at).slice(0, NO_RETURN_MAX);
  loaded = new Map(newest);
  loadedAccount = bareJid(account);
  storedText.write(STORAGE_PREFIX + loadedAccount, JSON.stringify(Object.fromEntries(loaded)));
}

function readMarkers(stored: unknown): Map<string, NoReturnEntry> {
  const markers = new Map<string, NoReturnEntry>();
  for (const [jid, value] of Object.entries(isRecord(stored) ? stored : {})) {
    const marker = readMarker(value);
    if (marker) markers.set(jid, marker);
  }
  return markers;
}

function readMarker(value: unknown): NoReturnEntry | null {
  // Older versions stored the bare time.
  if (typeof value === 'number') return Number.isFinite(value) ? deviceBoundary(value) : null;
  if (!isRecord(value) || typeof value.at !== 'number' || !Number.isFinite(value.at)) return null;
  const marker: NoReturnEntry = { at: value.at };
  if (value.dev === true) marker.dev = true;
  const ids = Array.isArray(value.ids) ? value.ids.filter((id) => typeof id === 'string') : [];
  if (ids.length > 0) marker.ids = ids.slice(0, NO_RETURN_IDS_MAX);
  return marker;
}
