import { create } from 'zustand';
import { findContact } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { returnToComposer } from './focus';
import { useNavigation } from './navigation';

interface JumpTarget {
  id: string;
  /** Tells apart messages of several people with the same id. */
  from?: string;
  at: 'top' | 'middle';
}

interface ChatViewState {
  isSearchOpen: boolean;
  query: string;
  /** Which of the query's hits is shown; none stands for the newest. */
  hit: ChatMessage | null;
  isMembersOpen: boolean;
  /** The message that the list still has to bring into view. */
  jumpTarget: JumpTarget | null;
  /** How many messages were unread when the chat was opened; the list starts at the first. */
  unreadAtOpening: number;
}

interface Openings {
  /** Counts how often a chat was opened at something unread, perhaps the same one again. */
  openings: number;
}

export interface ChatViewStore extends ChatViewState, Openings {
  openSearch(): void;
  closeSearch(): void;
  setQuery(query: string): void;
  setHit(hit: ChatMessage): void;
  toggleMembers(isOpen?: boolean): void;
  /** Asks the open chat's list to bring a message into view. */
  jumpTo(target: JumpTarget): void;
  /** The list has shown the target, or given it up. */
  endJump(): void;
  /** Closes the members panel, else the search; false when neither is open. */
  closeTopPart(): boolean;
}

const FRESH: ChatViewState = {
  isSearchOpen: false,
  query: '',
  hit: null,
  isMembersOpen: false,
  jumpTarget: null,
  unreadAtOpening: 0,
};

/** What the user does in the open chat. Another chat starts afresh. */
export const useChatView = create<ChatViewStore>()((set, get) => ({
  ...FRESH,
  openings: 0,
  openSearch: () => set({ isSearchOpen: true }),
  closeSearch: () => set({ isSearchOpen: false, query: '', hit: null }),
  setQuery: (query) => set({ query, hit: null }),
  setHit: (hit) => set({ hit }),
  toggleMembers: (isOpen = !get().isMembersOpen) => set({ isMembersOpen: isOpen }),
  jumpTo: (jumpTarget) => set({ jumpTarget }),
  endJump: () => set({ jumpTarget: null }),
  closeTopPart() {
    const { isMembersOpen, isSearchOpen, closeSearch } = get();
    if (isMembersOpen) set({ isMembersOpen: false });
    else if (isSearchOpen) closeSearch();
    return isMembersOpen || isSearchOpen;
  },
}));

/** Opens a chat, at one of its messages when that is named, else at the first unread one. */
export function openChat(jid: BareJid, messageId?: string): void {
  const { contacts, setActive } = useSession.getState();
  const unread = findContact(contacts, jid)?.unread ?? 0;
  setActive(jid);
  useChatView.setState(({ openings }) =>
    messageId
      ? { jumpTarget: { id: messageId, at: 'top' } }
      : { jumpTarget: null, unreadAtOpening: unread, openings: openings + Math.sign(unread) },
  );
  useNavigation.getState().show('chats');
  // A chat that was open already has lost the focus to whatever opened it again.
  returnToComposer();
}

// Notifications and calls open chats too, so the store itself is followed.
useSession.subscribe(({ activeJid }, before) => {
  if (activeJid !== before.activeJid) useChatView.setState(FRESH);
});
