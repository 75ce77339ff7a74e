import type { SettingsRecord } from '../common/bridge';
import { isRecord } from '../common/record';
import type { SettingKey } from './settings-table';
import { followRecord, readStoredJson, storedText } from './stored-text';

/** Under this name earlier versions kept a second copy of the settings, and only of them. */
export const EARLIER_COPY_KEY = 'latest';
const STORAGE_KEY = 'ruredazidar-settings';
/** Set once the user's own choice, or the first start's, stands for the start at login. */
const AUTOSTART_KEY = 'oc_autostart_v1';

/** The settings as client storage holds them, or null for a damaged entry. */
export function readStoredSettings(): SettingsRecord | null {
  if (storedText.read(STORAGE_KEY) === null) return {};
  const { state } = readEntry();
  return isRecord(state) ? state : null;
}

/** The settings whose last change the profile may not have. */
export function readUnmirrored(): SettingKey[] {
  const { unmirrored } = readEntry();
  return Array.isArray(unmirrored) ? unmirrored : [];
}

export function followStoredSettings(take: () => void): void {
  followRecord(STORAGE_KEY, take);
}

export function storeSettings(state: SettingsRecord, unmirrored: readonly SettingKey[]): void {
  storedText.write(STORAGE_KEY, JSON.stringify({ state, unmirrored }));
}

export function isAutostartDecided(): boolean {
  return storedText.read(AUTOSTART_KEY) !== null;
}

/** false when client storage refuses. */
export function decideAutostart(): boolean {
  return storedText.write(AUTOSTART_KEY, '1');
}

/** After a crash of an earlier version its copy may be newer than its entry; both count changes. */
export function takeEarlierCopy(copy: unknown): void {
  const { state, revision, unmirrored } = readEntry();
  if (!isRecord(copy) || !isRecord(copy.state) || unmirrored) return;
  const isNewer = Number(copy.revision) > (Number(revision) || 0);
  const newer = isNewer || !isRecord(state) ? copy.state : state;
  storeSettings(newer, Array.isArray(copy.unmirrored) ? copy.unmirrored : []);
  if (copy.isAutostartDecided) decideAutostart();
}

function readEntry(): SettingsRecord {
  const entry = readStoredJson(storedText, STORAGE_KEY);
  return isRecord(entry) ? entry : {};
}
