import { bareJid } from '../../common/jid';
import { ensureMamForChat } from '../../messaging/chat-pages';
import { publishDisplayedSync } from '../../messaging/displayed-sync';
import { markChatDisplayed } from '../../messaging/receipts';
import { findContact, isRoom } from '../../session/contact-list';
import { conversationKey } from '../../session/conversation';
import { useSession } from '../../session/store';
import type { ChatMessage } from '../../session/types';
import { shellSlots } from './slots';

const DISPLAYED_MARK_DELAY_MS = 600;
const MARKED_MESSAGES = 8;

/**
 * Marks the open chat read and tells its people so, as long as somebody looks at the window. A
 * chat that was left at once was not read.
 */
export function followOpenChat(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function look(): void {
    clearTimeout(timer);
    const { activeJid, conn, markRead } = useSession.getState();
    if (!activeJid) return;
    if (conn === 'online') void ensureMamForChat(activeJid);
    if (!document.hasFocus()) return;
    markRead(activeJid);
    shellSlots.alerts?.onChatOpened(activeJid);
    if (conn === 'online') {
      timer = setTimeout(() => tellRead(activeJid), DISPLAYED_MARK_DELAY_MS);
    }
  }

  const stopStore = useSession.subscribe(({ activeJid, conn }, before) => {
    const isSameChat = bareJid(activeJid ?? '') === bareJid(before.activeJid ?? '');
    if (!isSameChat || (conn !== before.conn && conn === 'online')) look();
    else if (conn !== before.conn) clearTimeout(timer);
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

function tellRead(chat: string): void {
  const { jid, contacts, messages } = useSession.getState();
  if (!jid) return;
  const group = isRoom(findContact(contacts, chat));
  const archive = bareJid(group ? chat : jid);
  const foreign = (messages[conversationKey(jid, chat)] ?? []).filter(({ mine }) => !mine);
  const last = foreign.slice(-MARKED_MESSAGES);
  // A room knows its messages by the ids that it gave them, a person by their own.
  const ids = last.map((message) => (group && archiveId(message, archive)) || message.id);
  if (ids.length > 0) markChatDisplayed(chat, ids, { group });
  const newest = last.at(-1);
  const stanzaId = newest && archiveId(newest, archive);
  if (stanzaId) void publishDisplayedSync(chat, stanzaId, { group });
}

function archiveId({ stanzaIds = [] }: ChatMessage, archive: string): string | undefined {
  return stanzaIds.find(({ by }) => bareJid(by) === archive)?.id;
}
