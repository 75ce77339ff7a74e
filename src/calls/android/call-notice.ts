import { CALLS_CHANNEL, showByFirst } from '../../alerts/local-notifications';
import { isNativeAndroid, phonePlugin } from '../../bridge/mobile';
import { chatName } from '../../chats/chat-name';
import { appCovered } from '../../platform/app-cover';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { incomingLine } from '../ui/call-texts';

const CALL_NOTIFICATION_ID = 990_001;

/** Shows on a phone who calls while something else lies over the app. */
export async function notifyIncomingCall(session: CallSession): Promise<void> {
  if (!isNativeAndroid()) return;
  const { id, peerJid, media } = session;
  const isCovered = document.hidden || (await appCovered());
  const { current } = callController;
  if (!isCovered || current?.id !== id || current.state !== 'ringing') return;
  const name = chatName(peerJid);
  const service = phonePlugin('KeepAlive');
  const system = phonePlugin('LocalNotifications');
  const call = { from: peerJid, name, video: media.includes('video'), sid: id };
  // Every phone can show this much, and a press leads to the call.
  const notice = { id: CALL_NOTIFICATION_ID, channelId: CALLS_CHANNEL };
  const notifications = [{ ...notice, title: name, body: incomingLine(session) }];
  await showByFirst(
    service && (() => service.showIncomingCall(call)),
    system && (() => system.schedule({ notifications })),
  );
}

/** Also a notice that the phone itself has shown, before this page was awake. */
export function clearCallNotification(): void {
  phonePlugin('KeepAlive')
    ?.hideIncomingCall()
    .catch(() => {});
  phonePlugin('LocalNotifications')
    ?.cancel({ notifications: [{ id: CALL_NOTIFICATION_ID }] })
    .catch(() => {});
}
