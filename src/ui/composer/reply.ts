import { create } from 'zustand';
import { readableText } from '../../session/readable-text';
import { senderName } from '../../session/sender-name';
import { useSession } from '../../session/store';
import type { ChatMessage } from '../../session/types';
import { chatName } from '../list/chat-name';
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
    const { id, from, mine } = message;
    const name = senderName(message, useSession.getState().contacts) || chatName(from);
    set({ reply: { id, from, name, mine, body: readableText(message) } });
    requestComposerFocus();
  },
  clearReply: () => set({ reply: null }),
}));
