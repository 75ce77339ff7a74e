import { getBridge } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { closePrompt } from '../../kit/prompt';
import { dismissQuestion } from '../../kit/question';
import { useSettings } from '../../platform/settings';
import { HOME_SCREEN } from '../../services/registry';
import { useNavigation } from './navigation';
import { closeAllOverlays } from './overlays';

/** Whoever signs in starts at the beginning and sees nothing of whoever was here before. */
export function followAccount(): () => void {
  function greet(isSignedIn: boolean): void {
    void getBridge().windowTitleBar?.(isSignedIn ? 'space' : 'login');
    if (isSignedIn) return;
    useSession.getState().setActive(null);
    useNavigation.getState().show(HOME_SCREEN);
    closeAllOverlays();
    closePrompt();
    dismissQuestion();
    useSettings.getState().setOpen(false);
  }

  greet(Boolean(useSession.getState().jid));
  return useSession.subscribe(({ jid }, before) => {
    if (Boolean(jid) !== Boolean(before.jid)) greet(Boolean(jid));
  });
}
