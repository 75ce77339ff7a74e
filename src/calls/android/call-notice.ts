import { phonePlugin } from '../../bridge/mobile';
import { appCovered } from '../../platform/app-cover';
import { appLog } from '../../platform/log';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { contactName } from '../ui/contact-name';

/** Shows on a phone who calls while something else lies over the app. */
export async function notifyIncomingCall({ id, peerJid, media }: CallSession): Promise<void> {
  const phone = phonePlugin('KeepAlive');
  if (!phone) return;
  try {
    const isCovered = document.hidden || (await appCovered());
    const { current } = callController;
    if (!isCovered || current?.id !== id || current.state !== 'ringing') return;
    const call = { from: peerJid, name: contactName(peerJid), video: media.includes('video') };
    await phone.showIncomingCall({ ...call, sid: id });
  } catch (error) {
    appLog.warn('app', 'incoming call notify failed', error);
  }
}

/** Also a notice that the phone itself has shown, before this page was awake. */
export function clearCallNotification(): void {
  phonePlugin('KeepAlive')
    ?.hideIncomingCall()
    .catch(() => {});
}
