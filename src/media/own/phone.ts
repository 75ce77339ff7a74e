import { phonePlugin } from '../../bridge/mobile';
import { appLog } from '../../platform/log';

/**
 * Lets a phone ask its owner for microphone and camera, which has to come before the first capture.
 * Whether they may be used then shows in the capture itself.
 */
export async function askPhonePermissions(
  video: boolean,
  { mayOpenSettings = true } = {},
): Promise<void> {
  const plugin = phonePlugin('CallAudio');
  if (!plugin) return;
  try {
    const { microphone, camera, needsSettings } = await plugin.requestCallPermissions({ video });
    appLog.info('webrtc', 'android call permissions', { microphone, camera, needsSettings });
    if (needsSettings && mayOpenSettings) await plugin.openAppSettings();
  } catch (error) {
    appLog.warn('webrtc', 'call permission request failed', error);
  }
}

let isFilming = false;

/** Android takes the camera from an app in the background that hasn't said what it films for. */
export function notePhoneCamera(on: boolean): void {
  if (on === isFilming) return;
  isFilming = on;
  phonePlugin('CallAudio')
    ?.setCamera({ on })
    .catch(() => {});
}

/** Lets other apps' music go on beside an open microphone. */
export function keepPhoneMusicPlaying(): void {
  phonePlugin('CallAudio')
    ?.keepMusicPlaying()
    .catch(() => undefined);
}
