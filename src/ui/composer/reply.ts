import { create } from 'zustand';
import { readableText } from '../../session/readable-text';
import type { ChatMessage } from '../../session/types';

/** The message that the next sent text answers. */
export interface ReplyTarget {
  id: string;
  /** What the answer shows of it. */
  body: string;
  from: string;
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
    set({ reply: { id, from, mine, body: readableText(message) } });
  },
  clearReply: () => set({ reply: null }),
}));
