import { isRecord } from '../common/record';
import type { ChatPrefsEntry } from './types';

type PrefsByJid = Readonly<Record<string, ChatPrefsEntry>>;

/** How far each account had read when another one took its place on this device. */
export type ParkedReadStates = Readonly<Record<string, PrefsByJid>>;

const READ_FIELDS = ['lastTs', 'unread', 'readUpToId', 'readUpToTs', 'peerReadUpToTs'] as const;

/**
 * Two people of one household share a computer and their contacts. What one of them pinned or named
 * stays, but what one has read says nothing about the other.
 */
export function swapReadStates(
  byJid: PrefsByJid,
  parked: ParkedReadStates,
  from: string,
  to: string,
): { byJid: PrefsByJid; parked: ParkedReadStates } {
  const leaving: Record<string, ChatPrefsEntry> = {};
  const next: Record<string, ChatPrefsEntry> = {};
  for (const [jid, entry] of Object.entries(byJid)) {
    const choices = { ...entry };
    const readState: ChatPrefsEntry = {};
    for (const field of READ_FIELDS) {
      if (entry[field] !== undefined) Object.assign(readState, { [field]: entry[field] });
      delete choices[field];
    }
    if (Object.keys(readState).length > 0) leaving[jid] = readState;
    if (Object.keys(choices).length > 0) next[jid] = choices;
  }
  const { [to]: returning = {}, ...others } = parked;
  for (const [jid, readState] of Object.entries(returning)) {
    next[jid] = { ...next[jid], ...readState };
  }
  return { byJid: next, parked: { ...others, [from]: leaving } };
}

interface AccountPrefs {
  byJid: PrefsByJid;
  /** Whose read states stand in `byJid`. */
  account: string | null;
  parkedReadStates: ParkedReadStates;
}

/** What another tab has stored, with the read states of this tab's account in their place. */
export function withOwnReadStates<Stored extends AccountPrefs>(
  stored: Stored,
  { account, byJid }: AccountPrefs,
): Stored {
  if (!account || !stored.account || account === stored.account) return stored;
  const own = swapReadStates(byJid, {}, account, '').parked;
  const parked = { ...stored.parkedReadStates, ...own };
  const swapped = swapReadStates(stored.byJid, parked, stored.account, account);
  return { ...stored, account, byJid: swapped.byJid, parkedReadStates: swapped.parked };
}

/** Whether nothing differs but how far chats were read. */
export function isSameChoices(a: PrefsByJid, b: PrefsByJid): boolean {
  const jids = Object.keys(a);
  return (
    jids.length >= Object.keys(b).length &&
    jids.every((jid) => a[jid] === b[jid] || isSameChoice(a[jid] ?? {}, b[jid] ?? {}))
  );
}

export function readParkedStates(stored: unknown): ParkedReadStates {
  return isRecord(stored) ? (stored as ParkedReadStates) : {};
}

function isSameChoice(a: ChatPrefsEntry, b: ChatPrefsEntry): boolean {
  const fields = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof ChatPrefsEntry>;
  return [...fields].every((field) => isReadField(field) || a[field] === b[field]);
}

function isReadField(field: string): boolean {
  return READ_FIELDS.some((other) => other === field);
}
