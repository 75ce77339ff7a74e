import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { InstallerPrefs } from '../common/bridge';
import { isRecord } from '../common/record';

const LOOKS = ['gold', 'pastel', 'metal', 'magic'] as const;
const MOTIONS = ['full', 'light', 'off'] as const;

/** What the user chose in the installer. It is handed out once. */
export function takeInstallerPrefs(folder: string): InstallerPrefs | null {
  const path = join(folder, 'installer-prefs.json');
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch {
    // There is none, or a virus scanner holds it until the next start.
    return null;
  }
  try {
    rmSync(path, { force: true });
  } catch {
    // Read again at the next start, which the page can live with.
  }
  const prefs = parseJson(text);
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

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text.replace(/^\uFEFF/, ''));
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
