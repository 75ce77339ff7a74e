import { getBridge } from '../../bridge/bridge';
import { openChat } from '../chat/chat-view';

/** A click on a desktop notification opens its chat. */
export function followNotificationClicks(): () => void {
  const stop = getBridge().onNotifyClick?.(({ peerJid }) => {
    if (peerJid) openChat(peerJid);
  });
  return () => stop?.();
}
