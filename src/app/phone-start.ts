import { initLocalNotifications } from '../alerts/local-notifications';
import { setAndroidCallSound } from '../alerts/sounds';
import { isNativeAndroid } from '../bridge/mobile';
import { warnOfSilentCalls } from '../calls/android/readiness';
import { whileLoggedIn } from '../chats/account';
import { askPhonePermissions } from '../media/own/phone';
import {
  askAboutBattery,
  ensureAndroidKeepAlive,
  stopAndroidKeepAlive,
} from '../platform/background';
import { useSettings } from '../platform/settings';

let asking: Promise<void> | undefined;

// After a logout, or when the server takes the password no longer, there is nothing to run for.
whileLoggedIn(() => stopAndroidKeepAlive);

/** Online step: lets a phone run the app, and asks its user for what that takes. */
export function preparePhone(): void {
  if (!isNativeAndroid()) return;
  void ensureAndroidKeepAlive();
  setAndroidCallSound(useSettings.getState().callSoundId);
  // What the user is still being asked for is no problem yet.
  void phoneAsked().then(warnOfSilentCalls);
}

/** Resolves when the user of a phone has answered everything, which comes once for each start. */
export async function phoneAsked(): Promise<void> {
  if (!isNativeAndroid()) return;
  asking ??= askInTurn();
  await asking;
}

/** The system shows one question at a time, and refuses in the user's name whatever comes meanwhile. */
async function askInTurn(): Promise<void> {
  await askPhonePermissions(false, { mayOpenSettings: false });
  await initLocalNotifications();
  await askAboutBattery();
}
