import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { InstallerPrefs } from '../common/bridge';
import { isRecord } from '../common/record';

const LOOKS = ['gold', 'pastel', 'metal', 'magic'] as const;
const MOTIONS = ['full', 'light', 'off'] as const;

/** What the user chose in the installer. It is handed out once. */
export function takeInstallerPrefs(folder: string): InstallerPrefs | null {
  const path = join(folder, 'installer-prefs.json');
  const prefs = readJson(path);
  try {
    rmSync(path, { force: true });
  } catch {
    // Read again at the next start, which the page can live with.
  }
  if (!isRecord(prefs)) return null;
  const { agreement } = prefs;
  return withoutMissing({
    look: LOOKS.find((look) => look === prefs.look),
    motion: MOTIONS.find((motion) => motion === prefs.motion),
    openAtLogin: readSwitch(prefs.openAtLogin),
    closeToTray: readSwitch(prefs.closeToTray),
    agreement:
      typeof agreement === 'string' && /^[\d.]{1,10}$/.test(agreement) ? agreement : undefined,
  });
}

function readJson(path: string): unknown {
  try {
    return JSON.parse(readFileSync(path, 'utf8').replace(/^\uFEFF/, ''));
  } catch {
    return null;
  }
}

function readSwitch(value: unknown): boolean | undefined {
  if (value === true || value === '1') return true;
  return value === false || value === '0' ? false : undefined;
}

function withoutMissing<T extends object>(record: T): T {
  const entries = Object.entries(record).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as T;
}
