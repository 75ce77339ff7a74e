import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { openChat } from '../chat/chat-view';

/** A click on a desktop notification opens its chat. */
export function followNotificationClicks(): () => void {
  const stop = getBridge().onNotifyClick?.(({ peerJid }) => {
    // A notification may outlast the login that it came with.
    if (peerJid && useSession.getState().jid) openChat(bareJid(peerJid));
  });
  return () => stop?.();
}
