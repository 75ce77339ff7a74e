import { isRecord } from '../common/record';
import { readFolders } from './chat-folders';
import type { ChatFolder, ChatPrefsEntry } from './types';

type PrefsByJid = Readonly<Record<string, ChatPrefsEntry>>;

/** What one account has chosen and read. */
interface OwnPrefs {
  byJid: PrefsByJid;
  folders: readonly ChatFolder[];
}

/** What waits on this device for the accounts that aren't logged in. */
export type ParkedPrefs = Readonly<Record<string, OwnPrefs>>;

interface AccountPrefs extends OwnPrefs {
  /** Whose `byJid` and `folders` these are. */
  account: string | null;
  parked: ParkedPrefs;
}

const READ_FIELDS = ['lastTs', 'unread', 'readUpToId', 'readUpToTs', 'peerReadUpToTs'] as const;
const NOTHING_CHOSEN: OwnPrefs = { byJid: {}, folders: [] };

/**
 * Two people of one household share a computer and their contacts. What one of them has named,
 * muted or sorted into folders is not the other's business.
 */
export function prefsOf(account: string, prefs: AccountPrefs): AccountPrefs {
  const { account: previous, byJid, folders, parked } = prefs;
  if (!previous || previous === account) return { ...prefs, account };
  const { [account]: own = NOTHING_CHOSEN, ...others } = parked;
  return { ...own, account, parked: { ...others, [previous]: { byJid, folders } } };
}

/** What another tab has stored, seen from this tab's account. */
export function withOwnPrefs<Stored extends AccountPrefs>(
  stored: Stored,
  { account, byJid, folders }: AccountPrefs,
): Stored {
  if (!account || !stored.account || account === stored.account) return stored;
  return { ...stored, ...prefsOf(account, stored), byJid, folders };
}

/** Whether nothing differs but how far chats were read. */
export function isSameChoices(a: PrefsByJid, b: PrefsByJid): boolean {
  const jids = Object.keys(a);
  return (
    jids.length >= Object.keys(b).length &&
    jids.every((jid) => a[jid] === b[jid] || isSameChoice(a[jid] ?? {}, b[jid] ?? {}))
  );
}

/** The parked preferences of a stored record whose own ones are these. */
export function readParked(stored: Record<string, unknown>, own: OwnPrefs): ParkedPrefs {
  const { parked, parkedReadStates } = stored;
  if (isRecord(parked)) {
    return mapValues(parked, (entry) => ({
      byJid: isRecord(entry) && isRecord(entry.byJid) ? (entry.byJid as PrefsByJid) : {},
      folders: readFolders(isRecord(entry) ? entry.folders : []),
    }));
  }
  // Older versions parked only how far somebody had read. The choices, which all accounts shared,
  // are each one's own from now on.
  if (!isRecord(parkedReadStates)) return {};
  return mapValues(parkedReadStates, (readStates) => ({
    byJid: withReadStates(own.byJid, isRecord(readStates) ? (readStates as PrefsByJid) : {}),
    folders: own.folders,
  }));
}

function withReadStates(byJid: PrefsByJid, readStates: PrefsByJid): PrefsByJid {
  const choices = mapValues(byJid, (entry) => {
    const fields = Object.entries(entry).filter(([field]) => !isReadField(field));
    return Object.fromEntries(fields) as ChatPrefsEntry;
  });
  return { ...choices, ...mapValues(readStates, (state, jid) => ({ ...choices[jid], ...state })) };
}

function mapValues<From, To>(
  record: Readonly<Record<string, From>>,
  change: (value: From, key: string) => To,
): Record<string, To> {
  return Object.fromEntries(
    Object.entries(record).map(([key, value]) => [key, change(value, key)]),
  );
}

function isSameChoice(a: ChatPrefsEntry, b: ChatPrefsEntry): boolean {
  const fields = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof ChatPrefsEntry>;
  return [...fields].every((field) => isReadField(field) || a[field] === b[field]);
}

function isReadField(field: string): boolean {
  return READ_FIELDS.some((other) => other === field);
}
