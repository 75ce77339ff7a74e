import { create } from 'zustand';
import { chatName } from '../../chats/chat-name';
import { idInArchive } from '../../chats/message-ids';
import { readableText } from '../../chats/readable-text';
import { senderName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { requestComposerFocus } from './focus';

/** The message that the next sent text answers. */
export interface ReplyTarget {
  id: string;
  /** What the answer shows of it. */
  body: string;
  from: string;
  /** Who wrote it, for the user to see. */
  name: string;
  mine: boolean;
}

interface ReplyStore {
  reply: ReplyTarget | null;
  setReply(message: ChatMessage | null): void;
  clearReply(): void;
}

export const useReply = create<ReplyStore>()((set) => ({
  reply: null,
  setReply(message) {
    if (!message) {
      set({ reply: null });
      return;
    }
    const { from, mine } = message;
    // Of what a room's member calls a message, each of the others may have got another one.
    const id = (message.mucNick && idInArchive(message, mine ? message.to : from)) || message.id;
    const name = senderName(message, useSession.getState().contacts) || chatName(bareJid(from));
    set({ reply: { id, from, name, mine, body: readableText(message) } });
    requestComposerFocus();
  },
  clearReply: () => set({ reply: null }),
}));

/**
 * Shows the answered message as it is now; false when it hasn't changed. Its sender sees that somebody
 * writes, and could have another question answered.
 */
export function renewReply(chat: BareJid): boolean {
  const { reply, setReply } = useReply.getState();
  const message = reply && useSession.getState().findMessage(chat, reply.id);
  if (!message || readableText(message) === reply.body) return false;
  setReply(message);
  return true;
}
