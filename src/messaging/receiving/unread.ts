import { useSession } from '../../chats/store';
import type { ChatMessage, ChatPrefsEntry } from '../../chats/types';
import { bareJid } from '../../common/jid';

/** Whether the user has this chat before them. */
export function isViewed(peer: string): boolean {
  const { activeJid } = useSession.getState();
  return activeJid !== null && bareJid(activeJid) === bareJid(peer) && document.hasFocus();
}

/** Whether a message lies behind the point up to which its chat was read, on whatever device. */
export function isUnreadFor(message: ChatMessage, { readUpToTs, readUpToId }: ChatPrefsEntry) {
  if (message.mine || message.lock === 'earlier' || (readUpToTs && message.ts <= readUpToTs))
    return false;
  const ids = [message.id, ...(message.stanzaIds ?? []).map(({ id }) => id)];
  return !readUpToId || !ids.includes(readUpToId);
}

interface Counted {
  peerJid: string;
  mine: boolean;
  fromArchive: boolean;
  inserted: boolean;
}

/** Keeps the count of a chat in which a message has just arrived. */
export function countUnread({ peerJid, mine, fromArchive, inserted }: Counted): void {
  if (!inserted || fromArchive) return;
  const { markRead, incrementUnread } = useSession.getState();
  if (mine || isViewed(peerJid)) markRead(peerJid);
  else incrementUnread(peerJid);
}
