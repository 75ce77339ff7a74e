import {
  closeDesktopNotification,
  flashWindow,
  showDesktopNotification,
} from '../../alerts/notifications';
import { playCallSound, playHangupSound, stopCallSound } from '../../alerts/sounds';
import { chatName } from '../../chats/chat-name';
import { callController } from '../controller';

const RING_MS = 2_000;

/** Lets an incoming call be heard and seen wherever the user is; gives the end of that. */
export function ringForCalls(): () => void {
  /** A call that has failed ends once more when it is closed. */
  let failed = '';
  let ringing: { id: string; timer: ReturnType<typeof setInterval>; peer: string } | null = null;

  function silence(): void {
    if (!ringing) return;
    clearInterval(ringing.timer);
    stopCallSound();
    flashWindow(false);
    closeDesktopNotification(ringing.peer);
    ringing = null;
  }

  const stop = callController.on((event) => {
    if (event.type !== 'state') return;
    const { id, state, direction, peerJid } = event.session;
    if (ringing?.id === id && state === 'ringing') return;
    silence();
    if (state === 'failed' || (state === 'ended' && failed !== id)) playHangupSound();
    if (state === 'failed') failed = id;
    if (direction !== 'incoming' || state !== 'ringing') return;
    // A call rings also for those who want to hear nothing of messages.
    const force = true;
    const ring = () => playCallSound({ force });
    ring();
    ringing = { id, peer: peerJid, timer: setInterval(ring, RING_MS) };
    const body = chatName(peerJid);
    void showDesktopNotification({ title: 'Входящий звонок', body, peerJid, force });
    flashWindow(true, { force });
    callController.setMinimized(false);
  });
  return () => {
    silence();
    stop();
  };
}
