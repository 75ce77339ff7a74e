import { bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { readStoredJson, storedText } from '../platform/stored-text';
import { isCabinJid } from './conversation';
import { messageIds } from './message-ids';
import { isFuture, notAfterNow, serverNow } from './server-clock';
import type { ChatKind, ChatMessage, Contact } from './types';

const NO_RETURN_MAX = 500;
const NO_RETURN_IDS_MAX = 60;

const STORAGE_PREFIX = 'orvanta.noReturn.v1:';

/**
 * Remembers that the user deleted a chat from this device: archive copies of its old messages must
 * not bring it back, a new message must.
 */
export interface NoReturnEntry {
  /** Messages up to this time are old. */
  at: number;
  /** Older versions: ids of the newest messages, whose archive copies may carry a later time. */
  ids?: string[];
}

export type NoReturnVerdict = 'pass' | 'drop' | 'unhide';

let loadedAccount: string | null = null;
let loaded = new Map<string, NoReturnEntry>();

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

/**
 * Where the past of a chat ends that is deleted: with its last message here. What the server has
 * besides, nobody has seen yet.
 */
export function noReturnBoundary(messages: readonly ChatMessage[], lastTs?: number): NoReturnEntry {
  const at = notAfterNow(lastTs ?? messages.at(-1)?.ts ?? serverNow());
  // Many archives know whole seconds only, and the next message may come within the same one.
  return { at: messages.length > 0 ? at - (at % 1000) - 1 : at };
}

/** Whether a message for a deleted chat is old ("drop") or brings the chat back ("unhide"). */
export function noReturnVerdict(
  entry: NoReturnEntry | undefined,
  message: ChatMessage,
): NoReturnVerdict {
  if (entry === undefined) return 'pass';
  if (message.mine) return 'drop';
  if (!message.fromArchive) return 'unhide';
  const { at, ids } = entry;
  if (ids && messageIds(message).some((id) => ids.includes(id))) return 'drop';
  return message.ts > at || isFuture(at) ? 'unhide' : 'drop';
}

export function noReturnEntry(account: string | null, jid: string): NoReturnEntry | undefined {
  return account ? markersOf(account).get(bareJid(jid)) : undefined;
}

export function noReturnAt(account: string | null, jid: string): number | undefined {
  return noReturnEntry(account, jid)?.at;
}

export function addNoReturn(account: string | null, jid: string, boundary: NoReturnEntry): void {
  if (!account) return;
  const markers = new Map(markersOf(account));
  markers.set(bareJid(jid), boundary);
  store(account, markers);
}

export function removeNoReturn(account: string | null, jid: string): void {
  if (!noReturnEntry(account, jid) || !account) return;
  const markers = new Map(markersOf(account));
  markers.delete(bareJid(jid));
  store(account, markers);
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
  const { at, ids } = isRecord(value) ? value : { at: value };
  if (typeof at !== 'number' || !Number.isFinite(at)) return null;
  const known = Array.isArray(ids) ? ids.filter((id) => typeof id === 'string') : [];
  return known.length > 0 ? { at, ids: known.slice(0, NO_RETURN_IDS_MAX) } : { at };
}
