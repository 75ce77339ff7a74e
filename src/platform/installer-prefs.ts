import { getBridge } from '../bridge/bridge';
import type { InstallerPrefs } from '../common/bridge';
import { appLog } from './log';
import { LOOK_PRESETS, MOTION_LEVELS } from './look-palettes';
import { useSettings } from './settings';
import { storedText } from './stored-text';

const AGREEMENT_KEY = 'orvanta.agreement';

/** Takes over what the user chose in the desktop installer. The host tells it only once. */
export async function applyInstallerPrefs(): Promise<void> {
  const prefs = await takePrefs();
  if (!prefs) return;
  const { openAtLogin, closeToTray, agreement } = prefs;
  const { look, patch } = useSettings.getState();

  // The installer still offers a look that has become part of the gold one.
  const wished = prefs.look === 'pastel' ? 'gold' : prefs.look;
  const preset = LOOK_PRESETS.find(({ id }) => id === wished);
  if (preset) patch({ look: { ...look, selected: preset.id } });
  const motion = MOTION_LEVELS.find(({ id }) => id === prefs.motion);
  if (motion) patch({ motion: motion.id });
  if (typeof openAtLogin === 'boolean') patch({ openAtLogin });
  if (typeof closeToTray === 'boolean') {
    patch({ closeToTray });
    getBridge()
      .setCloseToTray?.(closeToTray)
      .catch((error) => appLog.warn('app', 'setCloseToTray failed', error));
  }
  if (agreement) storedText.write(AGREEMENT_KEY, agreement);
  appLog.info('app', 'настройки из установщика применены', prefs);
}

async function takePrefs(): Promise<InstallerPrefs | null> {
  try {
    return (await getBridge().takeInstallerPrefs?.()) ?? null;
  } catch {
    return null;
  }
}
