import { phonePlugin } from '../../bridge/mobile';
import { useSession } from '../../chats/store';
import { offerBack } from '../../kit/back-stack';
import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { isGuestMode } from '../../services/guest-mode';
import { useChatView } from '../parts/chat-view';
import { useNavigation } from '../parts/navigation';
import { backTarget } from './screens';

let isWired = false;

/** Connects the phone's or the browser's Back; the desktop has none. Tries again until it works. */
export function wireBackButton(): void {
  if (isWired) return;
  const app = phonePlugin('App');
  if (!app && detectPlatform() !== 'web') return;
  isWired = true;
  if (!app) {
    wireHistory();
    appLog.info('app', 'history back wired');
    return;
  }
  app.addListener('backButton', handleBackButton).then(
    () => appLog.info('app', 'back button wired'),
    (error) => {
      isWired = false;
      appLog.warn('app', 'back button init failed', error);
    },
  );
}

export function handleBackButton(): void {
  if (closeTopLayer()) return;
  const minimizing = phonePlugin('App')?.minimizeApp();
  minimizing?.catch((error) => appLog.warn('app', 'minimizeApp failed', error));
}

/** The shell's own handler, asked after every menu and dialog. */
export function leaveView(): boolean {
  // What lies over the shell goes first, and the chain knows how to close it.
  if (useSettings.getState().open) return false;
  const { screen, screenBeforeRooms, show } = useNavigation.getState();
  if (isGuestMode()) {
    // The services are a guest's home.
    show('services');
    return screen !== 'services';
  }
  if (screen === 'chats') return useChatView.getState().closeTopPart();
  // The rooms know their own way back.
  const target = screen === 'rooms' ? null : backTarget(screen, screenBeforeRooms);
  if (target) show(target);
  return target !== null;
}

/** Closes what the user sees on top, and says what it was. */
function closeTopLayer(): 'layer' | 'chat' | null {
  if (offerBack()) return 'layer';
  const settings = useSettings.getState();
  if (settings.open) {
    settings.setOpen(false);
    return 'layer';
  }
  const { activeJid, setActive } = useSession.getState();
  if (!activeJid) return null;
  setActive(null);
  return 'chat';
}

function handleHistoryBack(): void {
  // The press has used up an entry; without a new one the next press would leave the page.
  history.pushState({ orvanta: closeTopLayer() === 'layer' ? 'stay' : 'root' }, '');
}

function wireHistory(): void {
  history.replaceState({ orvanta: 'root' }, '');
  // On the first entry Back would leave the page without asking it.
  history.pushState({ orvanta: 'root' }, '');
  window.addEventListener('popstate', handleHistoryBack);
  useSession.subscribe(({ activeJid }, before) => {
    if (!activeJid || activeJid === before.activeJid) return;
    history.pushState({ orvanta: 'chat', jid: activeJid }, '');
  });
}
