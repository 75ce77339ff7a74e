import { create } from 'zustand';
import type { ChatMessage } from '../../chats/types';

interface OverMessage {
  /** Where it was asked for, in window pixels. */
  x: number;
  y: number;
  message: ChatMessage;
}

type RowPart = 'reactions' | 'readers';

interface ListState {
  messageMenu: OverMessage | null;
  /** What the user is about to pass on. */
  forwarded: readonly ChatMessage[] | null;
  reactionPicker: OverMessage | null;
  /** The picture that is looked at in full. */
  picture: { src: string; name?: string } | null;
  /** The video note that is watched at large. */
  theatreNote: string | null;
  /** The journal of a decryption that is looked at. */
  traceId: string | null;
  /** What one row shows beside its message. */
  openPart: { id: string; part: RowPart } | null;
  /** Ids of the chosen messages; null while nobody chooses. */
  selection: ReadonlySet<string> | null;
  /** How far the deletion of the chosen messages is. */
  deletion: { current: number; all: number } | null;
}

interface ListStateStore extends ListState {
  togglePart(id: string, part: RowPart): void;
  startSelection(id: string): void;
  toggleSelected(id: string): void;
  select(ids: readonly string[]): void;
  endSelection(): void;
  /** Another chat is open. */
  reset(): void;
}

const FRESH: ListState = {
  messageMenu: null,
  forwarded: null,
  reactionPicker: null,
  picture: null,
  theatreNote: null,
  traceId: null,
  openPart: null,
  selection: null,
  deletion: null,
};

/** What is open and chosen in the message list. The page shows one list at a time. */
export const useListState = create<ListStateStore>()((set, get) => ({
  ...FRESH,
  togglePart(id, part) {
    const { openPart } = get();
    const isOpen = openPart?.id === id && openPart.part === part;
    set({ openPart: isOpen ? null : { id, part } });
  },
  startSelection: (id) => set({ selection: new Set([id]), openPart: null }),
  toggleSelected(id) {
    const selection = new Set(get().selection);
    if (!selection.delete(id)) selection.add(id);
    set({ selection });
  },
  select: (ids) => set({ selection: new Set(ids) }),
  endSelection: () => set({ selection: null }),
  reset: () => set(FRESH),
}));
