import { closeNotices, onChatOpened } from '../../alerts/attention';
import { isNativeAndroid } from '../../bridge/mobile';
import { useReadingPlace } from '../../chats/reading-place';
import { useSession } from '../../chats/store';
import { ensureMamForChat } from '../../messaging/archive/chat-pages';
import { tellRead } from '../../messaging/receiving/read-here';
import { appInBackground } from '../../platform/app-cover';
import { useLockScreen } from './lock-screen';

const DISPLAYED_MARK_DELAY_MS = 600;

/**
 * Marks the open chat read as far as its reader has come, as long as somebody looks at the window.
 * The own other devices hear how far that is; its people only when the newest message was in view: a
 * chat that was left at once was not read.
 */
export function followOpenChat(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let looks = 0;

  async function look(): Promise<void> {
    const turn = stay();
    const { activeJid, conn } = useSession.getState();
    if (!activeJid) return;
    if (conn === 'online') void ensureMamForChat(activeJid);
    // The page of a phone may lie under the lock screen, or a call, without knowing it.
    if (isNativeAndroid() && (await appInBackground())) return;
    if (!document.hasFocus() || turn !== looks) return;
    const { seesNewest, lastSeen } = useReadingPlace.getState();
    if (!seesNewest) {
      closeNotices(activeJid);
      if (!lastSeen) return;
      useSession.getState().markReadUpTo(activeJid, lastSeen);
      timer = setTimeout(
        () => tellRead(activeJid, { isOnlyGlance: true }),
        DISPLAYED_MARK_DELAY_MS,
      );
      return;
    }
    onChatOpened(activeJid);
    void tellRead(activeJid, { isOnlyGlance: true });
    timer = setTimeout(() => tellRead(activeJid), DISPLAYED_MARK_DELAY_MS);
  }

  function stay(): number {
    clearTimeout(timer);
    looks += 1;
    return looks;
  }

  const stopStore = useSession.subscribe(({ activeJid, conn, mamLoading }, before) => {
    const isSameChat = activeJid === before.activeJid;
    const isBack = conn !== before.conn && conn === 'online';
    // The archive may have had something new for whoever has opened the chat that early.
    const isLoaded = activeJid && before.mamLoading[activeJid] && !mamLoading[activeJid];
    if (!isSameChat || isBack || isLoaded) void look();
  });
  const stopPlace = useReadingPlace.subscribe(look);
  const stopLock = useLockScreen.subscribe(({ isLocked }, before) => {
    if (before.isLocked && !isLocked) void look();
  });
  window.addEventListener('focus', look);
  window.addEventListener('blur', stay);
  void look();
  return () => {
    stay();
    stopStore();
    stopPlace();
    stopLock();
    window.removeEventListener('focus', look);
    window.removeEventListener('blur', stay);
  };
}
