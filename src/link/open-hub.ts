import { callController } from '../calls/controller';
import { setSmall } from '../calls/group/ui/window-size';
import { isRingingHere } from '../calls/ui/call-texts';
import { useSettings } from '../platform/settings';

/** What comes in the session's chat now is read as it comes: nothing lies over it. */
export function isLinkChatSeen(): boolean {
  const chat = document.querySelector('.link-session .desk-chat');
  if (!chat || !document.hasFocus()) return false;
  const { left, bottom, width } = chat.getBoundingClientRect();
  return chat.contains(document.elementFromPoint(left + width / 2, bottom - 8));
}

/** Leads to where the user sees what goes on with this device. Calls and settings make room. */
export function openLinkHub(): void {
  const { current, isBusy } = callController;
  if (current && isBusy && !isRingingHere(current)) callController.setMinimized(true);
  setSmall(true);
  useSettings.getState().setOpen(false);
  window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'link' }));
  // The page may be open already, and scrolled down.
  requestAnimationFrame(() => document.querySelector('.link-session')?.scrollIntoView());
}
