import { useEffect } from 'react';
import { setGuestMode, useGuestMode } from '../../services/guest-mode';
import { LoginScreen } from '../../session/login/LoginScreen';
import { useSession } from '../../session/store';
import { ChatPane } from '../chat/ChatPane';
import { ChatList } from '../list/ChatList';
import { useNavigation } from './navigation';
import { shellSlots } from './slots';
import './AppShell.css';

/** Everything below the title bar. */
export function AppShell() {
  const isSignedIn = useSession((session) => Boolean(session.jid));
  const isGuest = useGuestMode();

  useEffect(() => {
    const { measure } = useNavigation.getState();
    window.addEventListener('resize', measure);
    return () => window.removeEventListener('resize', measure);
  }, []);

  if (isSignedIn) return <SignedInShell />;
  const { guest: GuestShell } = shellSlots;
  if (!GuestShell) return <LoginScreen />;
  return isGuest ? <GuestShell /> : <LoginScreen onGuest={() => setGuestMode(true)} />;
}

function SignedInShell() {
  const hasChat = useSession((session) => session.activeJid !== null);
  return (
    <div className={hasChat ? 'app-shell has-active-chat' : 'app-shell'}>
      <ChatList />
      <main className="app-shell-main">{hasChat && <ChatPane />}</main>
    </div>
  );
}
