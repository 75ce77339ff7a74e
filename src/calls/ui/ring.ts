import {
  closeDesktopNotification,
  flashWindow,
  showDesktopNotification,
} from '../../alerts/notifications';
import {
  playCallSound,
  playHangupSound,
  setMessageShare,
  stopCallSound,
} from '../../alerts/sounds';
import { chatName } from '../../chats/chat-name';
import { callController } from '../controller';
import { shareBeside } from '../loudness';

const RING_MS = 2_000;

/** Somebody waits for an answer: heard and seen wherever the user is, until the end that this gives. */
export function ring(notice: { title: string; body: string; peerJid: string }): () => void {
  // Also for those who want to hear nothing of messages.
  const force = true;
  const sound = () => playCallSound({ force });
  sound();
  const timer = setInterval(sound, RING_MS);
  void showDesktopNotification({ ...notice, force });
  flashWindow(true, { force });
  // A film of a chat fills the screen alone, and nobody would see who calls, nor the buttons.
  if (document.fullscreenElement instanceof HTMLMediaElement) {
    document.exitFullscreen().catch(() => {});
  }
  return () => {
    clearInterval(timer);
    stopCallSound();
    flashWindow(false);
    closeDesktopNotification(notice.peerJid);
  };
}

/** Lets each incoming call ring, and messages be quiet beside a call; gives the end of that. */
export function ringForCalls(): () => void {
  /** A call that has failed ends once more when it is closed. */
  let failed = '';
  let ringing: { id: string; end: () => void } | null = null;

  function silence(): void {
    ringing?.end();
    ringing = null;
  }

  const stop = callController.on((event) => {
    if (event.type !== 'state') return;
    setMessageShare(shareBeside());
    const { id, state, direction, peerJid } = event.session;
    if (ringing?.id === id && state === 'ringing') return;
    silence();
    if (state === 'failed' || (state === 'ended' && failed !== id)) playHangupSound();
    if (state === 'failed') failed = id;
    if (direction !== 'incoming' || state !== 'ringing') return;
    const end = ring({ title: 'Входящий звонок', body: chatName(peerJid), peerJid });
    ringing = { id, end };
    callController.setMinimized(false);
  });
  return () => {
    silence();
    stop();
    setMessageShare(1);
  };
}
