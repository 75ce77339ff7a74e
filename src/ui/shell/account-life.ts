import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { closePrompt } from '../../kit/prompt';
import { dismissQuestion } from '../../kit/question';
import { useSettings } from '../../platform/settings';
import { closeAssistant } from '../../services/assistant/voice';
import { setGuestMode } from '../../services/guest-mode';
import { HOME_SCREEN } from '../../services/registry';
import { useNavigation } from '../parts/navigation';
import { closeAllOverlays } from '../parts/overlays';

/** Whoever signs in starts at the beginning and sees nothing of whoever was here before. */
export function followAccount(): () => void {
  function nameWindow(isSignedIn: boolean): void {
    void getBridge().windowTitleBar?.(isSignedIn ? 'space' : 'login');
  }
  function clear(): void {
    useSession.getState().setActive(null);
    useNavigation.getState().show(HOME_SCREEN);
    closeAllOverlays();
    closePrompt();
    dismissQuestion();
    closeAssistant();
    useSettings.getState().setOpen(false);
  }

  nameWindow(Boolean(useSession.getState().jid));
  return useSession.subscribe(({ jid }, before) => {
    if (Boolean(jid) === Boolean(before.jid)) return;
    nameWindow(Boolean(jid));
    if (jid) setGuestMode(false);
    else clear();
  });
}
