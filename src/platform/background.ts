import { phonePlugin } from '../bridge/mobile';
import { appLog } from './log';
import { storedText } from './stored-text';

const ASKED_KEY = 'oc_asked_battery';

let isStarted = false;
let lastNote: Promise<unknown> = Promise.resolve();

/** Lets a phone run the app also while nobody looks at it. */
export async function ensureAndroidKeepAlive(): Promise<void> {
  const service = phonePlugin('KeepAlive');
  if (!service || isStarted) return;
  isStarted = true;
  try {
    await service.start();
    appLog.info('app', 'android KeepAlive FGS started');
  } catch (error) {
    isStarted = false;
    appLog.warn('app', 'KeepAlive start failed', error);
  }
}

/** After this nothing of the session is left to run for, so the last note comes before. */
export async function stopAndroidKeepAlive(): Promise<void> {
  isStarted = false;
  await lastNote;
  try {
    await phonePlugin('KeepAlive')?.stop();
  } catch (error) {
    appLog.warn('app', 'KeepAlive stop failed', error);
  }
}

/** Tells the phone whether the server is heard. It learns of every change in order. */
export function noteXmppAlive(online: boolean): void {
  lastNote = lastNote
    .then(() => phonePlugin('KeepAlive')?.noteXmpp({ online }))
    .catch((error) => appLog.warn('app', 'пульс XMPP не дошёл до службы', error));
}

/** Whether the system lets the app work with a dark screen; null where nobody can say it. */
export async function getBatteryOptimizationState(): Promise<boolean | null> {
  const service = phonePlugin('KeepAlive');
  if (!service) return null;
  try {
    const state = await service.batteryOptimizationState();
    return typeof state?.ignoring === 'boolean' ? state.ignoring : null;
  } catch (error) {
    appLog.warn('app', 'battery state failed', error);
    return null;
  }
}

export async function requestIgnoreBatteryOptimization(): Promise<void> {
  try {
    await phonePlugin('KeepAlive')?.requestIgnoreBatteryOptimization();
  } catch (error) {
    appLog.warn('app', 'battery request failed', error);
  }
}

/** The maker's own page, where apps are chosen that may start by themselves. */
export async function openAutostartSettings(): Promise<void> {
  try {
    await phonePlugin('KeepAlive')?.openAutostartSettings();
  } catch (error) {
    appLog.warn('app', 'не открыли автозапуск', error);
  }
}

/** The question comes once for each installation; the settings can repeat it. */
export async function askAboutBattery(): Promise<void> {
  if ((await getBatteryOptimizationState()) !== false || storedText.read(ASKED_KEY)) return;
  // What can't be remembered would be asked after every reconnect.
  if (storedText.write(ASKED_KEY, '1')) await requestIgnoreBatteryOptimization();
}
