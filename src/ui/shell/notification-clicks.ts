import { followNoticeTaps } from '../../alerts/notice-taps';
import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { openChat } from '../parts/chat-view';

/** A press on a notification opens its chat, also one that has started the app. */
export function followNotificationClicks(): () => void {
  let waiting: string | null = null;

  function openChatFromNotification(peer: unknown): void {
    if (typeof peer !== 'string' || !peer.includes('@')) return;
    if (useSession.getState().jid) openChat(bareJid(peer));
    else waiting = peer;
  }

  const stops = [
    getBridge().onNotifyClick?.(({ peerJid }) => openChatFromNotification(peerJid)),
    followNoticeTaps(openChatFromNotification),
    useSession.subscribe(({ jid, conn }, before) => {
      if (!jid || before.jid) return;
      const peer = waiting;
      waiting = null;
      // Only the remembered account has a name before it is online. Whoever had to log in by hand may
      // be somebody else than the notification was for.
      if (peer && conn === 'connecting') openChat(bareJid(peer));
    }),
  ];
  return () => {
    for (const stop of stops) stop?.();
  };
}
