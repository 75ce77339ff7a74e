import { onChatOpened } from '../../alerts/attention';
import { useSession } from '../../chats/store';
import { ensureMamForChat } from '../../messaging/archive/chat-pages';
import { tellRead } from '../../messaging/receiving/read-here';

const DISPLAYED_MARK_DELAY_MS = 600;

/**
 * Marks the open chat read and tells its people so, as long as somebody looks at the window. A
 * chat that was left at once was not read.
 */
export function followOpenChat(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function look(): void {
    clearTimeout(timer);
    const { activeJid, conn } = useSession.getState();
    if (!activeJid) return;
    if (conn === 'online') void ensureMamForChat(activeJid);
    if (!document.hasFocus()) return;
    onChatOpened(activeJid);
    timer = setTimeout(() => tellRead(activeJid), DISPLAYED_MARK_DELAY_MS);
  }

  const stopStore = useSession.subscribe(({ activeJid, conn }, before) => {
    const isSameChat = activeJid === before.activeJid;
    if (!isSameChat || (conn !== before.conn && conn === 'online')) look();
  });
  const stay = () => clearTimeout(timer);
  window.addEventListener('focus', look);
  window.addEventListener('blur', stay);
  look();
  return () => {
    clearTimeout(timer);
    stopStore();
    window.removeEventListener('focus', look);
    window.removeEventListener('blur', stay);
  };
}
