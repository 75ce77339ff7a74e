import { create } from 'zustand';
import { useSession } from '../../chats/store';
import { withFields } from '../../common/record';
import { isMobileShell } from '../../platform/detect';
import { HOME_SCREEN, type ScreenId } from '../../services/registry';

const RAIL_WIDTH = 56;
export const CHAT_LIST_DEFAULT_WIDTH = 280;
const MIN_MAIN_WIDTH = 480;

interface NavigationState {
  screen: ScreenId;
  /** Where Back leads from the rooms. */
  screenBeforeRooms: ScreenId;
  isRailHidden: boolean;
  isListHidden: boolean;
  /** The user wants the list beside the chat although the window is narrow. */
  isListKept: boolean;
  /** In pixels, as the user dragged it. */
  listWidth: number;
  windowWidth: number;
  /** One pane at a time, with the navigation at the bottom. */
  isPhone: boolean;
}

export interface NavigationStore extends NavigationState {
  show(screen: ScreenId): void;
  toggleRail(): void;
  toggleList(): void;
  /** Shows the list of chats, whoever has put it away. */
  showList(): void;
  setListWidth(width: number): void;
  /** The window has another size. */
  measure(): void;
}

/** Where the user is and how the window is divided. Lives as long as the page. */
export const useNavigation = create<NavigationStore>()((set, get) => ({
  screen: HOME_SCREEN,
  screenBeforeRooms: 'services',
  isRailHidden: false,
  isListHidden: false,
  isListKept: false,
  listWidth: CHAT_LIST_DEFAULT_WIDTH,
  ...measureWindow(),

  show(screen) {
    const { screen: previous } = get();
    if (screen === previous) return;
    set(screen === 'rooms' ? { screen, screenBeforeRooms: previous } : { screen });
  },
  toggleRail: () => set(({ isRailHidden }) => ({ isRailHidden: !isRailHidden })),
  toggleList() {
    const hasChat = useSession.getState().activeJid !== null;
    const { showList } = get();
    if (isListAway(get(), hasChat)) showList();
    else {
      // A narrow window puts the list away by itself, and gives it back when the chat is closed.
      const isAutomatic = isListCollapsed({ ...get(), isListKept: false }, hasChat);
      set({ isListHidden: !isAutomatic, isListKept: false });
    }
  },
  showList: () => set({ isListHidden: false, isListKept: true }),
  setListWidth: (listWidth) => set({ listWidth }),
  measure() {
    const size = measureWindow();
    const isSameWidth = size.windowWidth === get().windowWidth;
    // The height counts too: a keyboard on the screen makes a phone of a tablet.
    set((state) => withFields(state, isSameWidth ? size : { ...size, isListKept: false }));
  },
}));

/** Whether the user or a narrow window has put the chat list away, which needs an open chat. */
export function isListAway(state: NavigationState, hasChat: boolean): boolean {
  return isListPutAway(state, hasChat) || isListCollapsed(state, hasChat);
}

export function isListPutAway(state: NavigationState, hasChat: boolean): boolean {
  return state.isListHidden && isBesideList(state, hasChat);
}

export function isListCollapsed(state: NavigationState, hasChat: boolean): boolean {
  const isNarrow = roomForList(state) < Math.min(state.listWidth, CHAT_LIST_DEFAULT_WIDTH);
  return isNarrow && isBesideList(state, hasChat) && !state.isListKept;
}

/** Without an open chat the list stays, in the narrowest window as well: it is the only way to one. */
function isBesideList({ screen }: NavigationState, hasChat: boolean): boolean {
  return hasChat || screen !== 'chats';
}

/** A list that was made wide gives way before the chat beside it gets too narrow. */
export function shownListWidth(state: NavigationState): number {
  return Math.min(state.listWidth, Math.max(CHAT_LIST_DEFAULT_WIDTH, roomForList(state)));
}

function roomForList({ windowWidth, isRailHidden }: NavigationState): number {
  return windowWidth - (isRailHidden ? 0 : RAIL_WIDTH) - MIN_MAIN_WIDTH;
}

function measureWindow(): Pick<NavigationState, 'windowWidth' | 'isPhone'> {
  return { windowWidth: window.innerWidth, isPhone: isMobileShell() };
}
