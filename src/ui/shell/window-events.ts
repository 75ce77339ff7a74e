import { useSession } from '../../chats/store';
import { useSettings } from '../../platform/settings';
import { isGuestMode } from '../../services/guest-mode';
import type { ScreenId } from '../../services/registry';
import { useNavigation } from '../parts/navigation';
import { hasScreen } from './screens';

/** Follows what other features and the keyboard ask of the navigation. */
export function followWindowEvents(): () => void {
  const controller = new AbortController();
  const { signal } = controller;
  const { show, measure } = useNavigation.getState();
  const openScreen = (screen: unknown) => {
    if (typeof screen === 'string' && hasScreen(screen)) goTo(screen);
  };

  // The window may have got another size while the page was loading.
  measure();
  window.addEventListener('resize', measure, { signal });
  window.addEventListener('orvanta-open-rooms', () => openScreen('rooms'), { signal });
  window.addEventListener(
    'orvanta-open-screen',
    (event) => openScreen((event as CustomEvent<unknown>).detail),
    { signal },
  );
  window.addEventListener(
    'orvanta-hide-rooms',
    () => {
      if (useNavigation.getState().screen === 'rooms') show('chats');
    },
    { signal },
  );
  window.addEventListener('keydown', takeHotkey, { signal });
  window.addEventListener('dragover', refuseFiles, { signal });
  window.addEventListener('drop', refuseFiles, { signal });
  return () => controller.abort();
}

/** Shows a screen from the navigation. The open chat makes room, except for Link, which uses it. */
function goTo(screen: ScreenId): void {
  if (screen !== 'chats' && screen !== 'link') useSession.getState().setActive(null);
  useNavigation.getState().show(screen);
}

/** What the buttons of the navigation do. On their own screen the chats' button brings the list back. */
export function pressScreen(screen: ScreenId): void {
  const { screen: current, showList } = useNavigation.getState();
  if (screen === 'chats' && current === 'chats') showList();
  else goTo(screen);
}

/** A browser would leave the page for a file that nobody takes. */
function refuseFiles(event: DragEvent): void {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
  event.preventDefault();
  event.dataTransfer.dropEffect = 'none';
}

function takeHotkey(event: KeyboardEvent): void {
  if (event.defaultPrevented || !isServicesHotkey(event)) return;
  const isCovered =
    useSettings.getState().open ||
    document.querySelector('[aria-modal="true"], dialog[open]') !== null;
  const isInside = useSession.getState().jid !== null || isGuestMode();
  if (isCovered || !isInside) return;
  event.preventDefault();
  goTo('services');
}

function isServicesHotkey({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean {
  // The same key on a Russian layout.
  const isK = key.toLowerCase() === 'k' || key.toLowerCase() === 'л';
  return isK && (ctrlKey || metaKey) && !altKey && !shiftKey;
}
