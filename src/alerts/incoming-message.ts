import { useSession } from '../chats/store';
import type { ChatMessage, ChatPrefsEntry } from '../chats/types';
import { bareJid } from '../common/jid';

/** One message that has just been taken in, or tried to. */
export interface IncomingAlert {
  /** The person or the room. */
  peerJid: string;
  message: ChatMessage;
  /** A room repeats its past. */
  fromArchive: boolean;
  /** false: the message was there already. */
  inserted: boolean;
}

/** Decides what the user notices of a message. */
export function onIncomingMessage({
  peerJid,
  message,
  fromArchive,
  inserted,
}: IncomingAlert): void {
  if (!inserted || fromArchive) return;
  const { markRead, incrementUnread } = useSession.getState();
  if (message.mine || isViewed(peerJid)) markRead(peerJid);
  else incrementUnread(peerJid);
}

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
