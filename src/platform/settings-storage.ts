import { getHostBridge } from '../bridge/bridge';
import type { SettingsRecord } from '../common/bridge';
import { isRecord } from '../common/record';
import { createIndexedTable } from './indexed-table';
import type { SettingKey } from './settings-table';
import { readStoredJson, storedText } from './stored-text';

const STORAGE_KEY = 'ruredazidar-settings';
/** Set once the user's own choice, or the first start's, stands for the start at login. */
const AUTOSTART_KEY = 'oc_autostart_v1';
const COPY_KEY = 'latest';
/** A browser's database may never answer, and the login screen waits for it. */
const READ_LIMIT_MS = 5_000;

interface SettingsCopy {
  state: SettingsRecord;
  /** Raised with every change, so that the newer of two copies can be told. */
  revision: number;
  /** The settings whose last change the profile may not have. */
  unmirrored: SettingKey[];
  isAutostartDecided: boolean;
}

/**
 * The client's own copy of the settings. Key-value storage answers at once but reaches the disk only
 * seconds later, so beside a host, which can end at any moment, a second copy lies in a database.
 */
export function createSettingsStorage() {
  const table = getHostBridge()?.profileLoad
    ? createIndexedTable<SettingsCopy>('ruredazidar-settings')
    : null;
  const state = readStoredSettings() ?? {};
  const storedRevision = readRevision();
  let revision = storedRevision;
  let waiting: SettingsCopy | null = null;
  let writing: Promise<void> | null = null;

  const recovered = readCopy();

  async function readCopy() {
    if (!table) return { state: {}, unmirrored: [] };
    const limit = new Promise<undefined>((resolve) => setTimeout(resolve, READ_LIMIT_MS));
    const copy = await Promise.race([table.get(COPY_KEY).catch(() => undefined), limit]);
    if (!copy) return { state: {}, unmirrored: [] };
    if (copy.isAutostartDecided) storedText.write(AUTOSTART_KEY, '1');
    revision = Math.max(revision, copy.revision);
    const isNewer = copy.revision > storedRevision;
    return { state: isNewer ? copy.state : {}, unmirrored: copy.unmirrored };
  }

  async function writeWaiting(): Promise<void> {
    await recovered;
    while (waiting) {
      const copy = waiting;
      waiting = null;
      await table?.put(COPY_KEY, copy).catch(() => undefined);
    }
    writing = null;
  }

  return {
    state,
    /** What a crash has kept out of `state`, and what the profile may not have. */
    recovered,

    write(state: SettingsRecord, unmirrored: SettingKey[]): void {
      revision += 1;
      storedText.write(STORAGE_KEY, JSON.stringify({ state, revision }));
      if (!table) return;
      const isAutostartDecided = storedText.read(AUTOSTART_KEY) !== null;
      waiting = { state, revision, unmirrored, isAutostartDecided };
      writing ??= writeWaiting();
    },

    isAutostartDecided: () => storedText.read(AUTOSTART_KEY) !== null,
    /** false when client storage refuses. */
    decideAutostart: () => storedText.write(AUTOSTART_KEY, '1'),

    /** Ends when the last state can survive a crash. */
    async settled(): Promise<void> {
      await writing;
    },
  };
}

export const settingsStorage = createSettingsStorage();

/** The settings as client storage holds them, or null for a damaged entry. */
export function readStoredSettings(): SettingsRecord | null {
  if (storedText.read(STORAGE_KEY) === null) return {};
  const entry = readStoredJson(storedText, STORAGE_KEY);
  return isRecord(entry) && isRecord(entry.state) ? entry.state : null;
}

function readRevision(): number {
  const entry = readStoredJson(storedText, STORAGE_KEY);
  return isRecord(entry) && typeof entry.revision === 'number' ? entry.revision : 0;
}
