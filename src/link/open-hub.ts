import { callController } from '../calls/controller';
import { setSmall } from '../calls/group/ui/window-size';
import { isRingingHere } from '../calls/ui/call-texts';
import { useSettings } from '../platform/settings';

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
