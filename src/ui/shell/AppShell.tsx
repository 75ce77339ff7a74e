import { useEffect } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { followUnread } from '../../alerts/badge';
import { followCallIntents } from '../../calls/android/call-intents';
import { followCalls } from '../../calls/ui/call-view';
import { ringForCalls } from '../../calls/ui/ring';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { registerBackHandler } from '../../kit/back-stack';
import { setGuestMode, useGuestMode } from '../../services/guest-mode';
import { LoginScreen } from '../../session/login/LoginScreen';
import { useStatusFeeds } from '../../session/status/feeds';
import { SpaceBackdrop } from '../../visuals/backdrop/SpaceBackdrop';
import { ChatList } from '../list/ChatList';
import { isListCollapsed, isListPutAway, useNavigation } from '../parts/navigation';
import { followAccount } from './account-life';
import { BootCover } from './BootCover';
import { leaveView } from './back';
import { GuestShell } from './GuestShell';
import { LockScreenShell } from './LockScreenShell';
import { followLockScreen, useLockScreen } from './lock-screen';
import { MobileBottomBar } from './MobileBottomBar';
import { NavRail } from './NavRail';
import { followNotificationClicks } from './notification-clicks';
import { useIsOffline, watchOffline } from './offline-flag';
import { followOpenChat } from './read-marks';
import { restWithUser } from './rest';
import { kickOnReturn } from './return-kick';
import { keepRootMarks } from './root-marks';
import { keepSavedNotes } from './saved-notes';
import { findScreen, WINDOWS } from './screens';
import { useEdgeSwipe } from './useEdgeSwipe';
import { followWindowEvents, pressScreen } from './window-events';
import './AppShell.css';

/** What the shell does as long as it stands. Each part returns its end. */
const LIFE: readonly (() => () => void)[] = [
  followAccount,
  followWindowEvents,
  keepRootMarks,
  keepSavedNotes,
  followOpenChat,
  followUnread,
  watchOffline,
  restWithUser,
  kickOnReturn,
  followNotificationClicks,
  followLockScreen,
  followCalls,
  ringForCalls,
  followCallIntents,
  () => registerBackHandler(leaveView),
];

/** Everything below the title bar. */
export function AppShell() {
  const account = useSession((session) => session.jid);
  const conn = useSession((session) => session.conn);
  const error = useSession((session) => session.error);
  const isGuest = useGuestMode();
  const isLocked = useLockScreen((lockScreen) => lockScreen.isLocked);
  useStatusFeeds(conn, useIsOffline(), error);
  useEffect(() => {
    const stops = LIFE.map((start) => start());
    return () => {
      for (const stop of stops) stop();
    };
  }, []);

  if (account && isLocked) return <LockScreenShell />;
  if (account) return <SignedInShell key={account} />;
  return isGuest ? <GuestShell /> : <LoginScreen onGuest={() => setGuestMode(true)} />;
}

/** By the button that leads there: the chats of cabins stand with them. */
function useUnread() {
  return useSession(
    useShallow((session) => {
      const cabins = session.contacts.filter(({ jid }) => isCabinJid(jid));
      const rooms = cabins.reduce((sum, { unread = 0 }) => sum + unread, 0);
      return { chats: session.totalUnread() - rooms, rooms };
    }),
  );
}

function SignedInShell() {
  const navigation = useNavigation();
  const { screen, isPhone, isRailHidden } = navigation;
  const hasChat = useSession((session) => session.activeJid !== null);
  const unread = useUnread();
  const swipe = useEdgeSwipe();

  const place = findScreen(screen);
  const marks = {
    'has-active-chat': hasChat,
    'orvanta-home': !place?.hasList,
    'orvanta-music': screen === 'rooms',
    'orvanta-hide-rail': isRailHidden,
    'orvanta-hide-chats': isListPutAway(navigation, hasChat),
    'orvanta-list-auto': isListCollapsed(navigation, hasChat),
  };
  const classNames = Object.entries(marks).flatMap(([name, isOn]) => (isOn ? name : []));
  const buttons = { screen, unread, onOpen: pressScreen };
  return (
    <>
      <div className={['app-shell', ...classNames].join(' ')}>
        {screen === 'passport' && <SpaceBackdrop density={0.85} />}
        {!isPhone && <NavRail {...buttons} />}
        <ChatList />
        <main className="app-shell-main" {...(isPhone && swipe)}>
          {place && <place.Content key={screen} id={screen} />}
        </main>
        {isPhone && <MobileBottomBar {...buttons} />}
      </div>
      <BootCover />
      {WINDOWS.map((Window, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes
        <Window key={index} />
      ))}
    </>
  );
}
