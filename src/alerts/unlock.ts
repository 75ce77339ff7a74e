import { isNativeAndroid } from '../bridge/mobile';
import { ensureNotifyPermission, notificationsEnabled } from './notifications';
import { unlockAudio } from './tones';
import { onNextTouch } from './touch';

let isWaiting = false;

/** Online step: browsers let a page sound and ask only when the user has just touched it. */
export function unlockAlerts(): void {
  if (isWaiting) return;
  isWaiting = true;
  onNextTouch(() => {
    isWaiting = false;
    unlockAudio();
    // A phone has asked already, without waiting for a touch.
    if (notificationsEnabled() && !isNativeAndroid()) void ensureNotifyPermission();
  });
}
