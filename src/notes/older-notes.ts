import { isRecord } from '../common/record';
import { parseJson, storedText } from '../platform/stored-text';
import { EMPTY_VAULT, type Note, type NotesVault, parseNotes, parseVault } from './vault';

/** Followed by the account: all its notes in one text, as they were kept before. */
const VAULT_KEY_PREFIX = 'orvanta.zerorev.v1:';
/** Lists from before notes belonged to an account; the first one that can be read counts. */
const LEGACY_KEYS = ['orvanta.zerorev.notes', 'orvanta.atlas.notes'];
const LEGACY_DECLINE_PREFIX = 'orvanta.zerorev.legacyNo:';

/** What `forget` is called for once the notes are safe elsewhere. */
interface OlderVault {
  vault: NotesVault;
  forget(): void;
}

export function readOlderVault(account: string): OlderVault {
  const key = VAULT_KEY_PREFIX + account;
  const text = storedText.read(key);
  const value = parseJson(text);
  const vault = parseVault(value);
  const isWhole =
    isRecord(value) && isAllThere(value.notes, vault.notes) && isAllThere(value.trash, vault.trash);
  if (text && !isWhole) keepAside(key, text);
  return { vault, forget: () => void storedText.write(key, null) };
}

/** Notes on this device that may be the user's. */
export function legacyNotes(): Note[] {
  for (const key of LEGACY_KEYS) {
    const value = parseJson(storedText.read(key));
    if (value !== undefined) return parseNotes(value);
  }
  return [];
}

export function hasDeclinedLegacy(account: string): boolean {
  return storedText.read(LEGACY_DECLINE_PREFIX + account) === '1';
}

export function declineLegacy(account: string, isDeclined: boolean): void {
  storedText.write(LEGACY_DECLINE_PREFIX + account, isDeclined ? '1' : null);
}

export function takeLegacy(): OlderVault {
  const notes = legacyNotes();
  return {
    vault: { ...EMPTY_VAULT, notes },
    forget() {
      for (const key of LEGACY_KEYS) {
        const text = storedText.read(key);
        if (text && !isAllThere(parseJson(text), notes)) keepAside(key, text);
        storedText.write(key, null);
      }
    },
  };
}

/** Somebody may still be able to read what this version can't. */
function keepAside(key: string, text: string): void {
  if (storedText.read(`${key}:damaged`) === null) storedText.write(`${key}:damaged`, text);
}

function isAllThere(stored: unknown, read: readonly Note[]): boolean {
  return stored === undefined || (Array.isArray(stored) && stored.length === read.length);
}
