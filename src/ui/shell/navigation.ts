import { create } from 'zustand';
import { isMobileShell } from '../../platform/detect';
import { HOME_SCREEN, type ScreenId } from '../../services/registry';

export const RAIL_WIDTH = 56;
export const CHAT_LIST_DEFAULT_WIDTH = 280;
const MIN_MAIN_WIDTH = 480;

interface NavigationState {
  screen: ScreenId;
  /** Where Back leads from the rooms. */
  screenBeforeRooms: ScreenId;
  isRailHidden: boolean;
  isListHidden: boolean;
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
  setListWidth(width: number): void;
  /** The window has another size. */
  measure(): void;
  /** Signed out: the next account starts at the beginning. */
  goHome(): void;
}

/** Where the user is and how the window is divided. Lives as long as the page. */
export const useNavigation = create<NavigationStore>()((set, get) => ({
  screen: HOME_SCREEN,
  screenBeforeRooms: 'services',
  isRailHidden: false,
  isListHidden: false,
  listWidth: CHAT_LIST_DEFAULT_WIDTH,
  ...measureWindow(),

  show(screen) {
    const { screen: previous } = get();
    if (screen === previous) return;
    set(screen === 'rooms' ? { screen, screenBeforeRooms: previous } : { screen });
  },
  toggleRail: () => set(({ isRailHidden }) => ({ isRailHidden: !isRailHidden })),
  toggleList: () => set(({ isListHidden }) => ({ isListHidden: !isListHidden })),
  setListWidth: (listWidth) => set({ listWidth }),
  measure: () => set(measureWindow()),
  goHome: () => set({ screen: HOME_SCREEN }),
}));

/** Whether the window is too narrow for rail, list and chat beside each other. */
export function isListCollapsed(state: NavigationState): boolean {
  const railWidth = state.isRailHidden ? 0 : RAIL_WIDTH;
  return state.windowWidth < railWidth + state.listWidth + MIN_MAIN_WIDTH;
}

/** The screen that Back leads to, or null where the way ends. */
export function backTarget(screen: ScreenId, screenBeforeRooms: ScreenId): ScreenId | null {
  switch (screen) {
    case 'chats':
      return null;
    case 'passport':
    case 'services':
      return 'chats';
    case 'rooms':
      return screenBeforeRooms === 'rooms' ? 'services' : screenBeforeRooms;
    default:
      return 'services';
  }
}

function measureWindow(): Pick<NavigationState, 'windowWidth' | 'isPhone'> {
  return { windowWidth: window.innerWidth, isPhone: isMobileShell() };
}
