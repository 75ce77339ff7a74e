import type { BrowserWindow, BrowserWindowConstructorOptions, HandlerDetails } from 'electron';
import { findAppIcon } from '../icons';

/** The frame names under which the page opens the remote desktop, and the plaque of a visit. */
const LINK_WINDOW_NAME = 'orvanta-link';
const LINK_PLAQUE_NAME = 'orvanta-link-plaque';

const PLAQUE_SIZE = { width: 560, height: 44 };

/** How the window is to be that a page asks for; null for any that it may not open. */
export function linkWindowOptions(
  { url, frameName }: Pick<HandlerDetails, 'url' | 'frameName'>,
  screen: { x: number; y: number; width: number },
): BrowserWindowConstructorOptions | null {
  if (url !== 'about:blank') return null;
  const look = { title: 'Link', backgroundColor: '#0f1419', icon: findAppIcon() };
  if (frameName === LINK_WINDOW_NAME) {
    const size = { width: 1280, height: 800, minWidth: 640, minHeight: 420 };
    return { ...look, ...size, autoHideMenuBar: true };
  }
  if (frameName !== LINK_PLAQUE_NAME) return null;
  return {
    ...look,
    ...PLAQUE_SIZE,
    x: Math.round(screen.x + (screen.width - PLAQUE_SIZE.width) / 2),
    y: screen.y,
    frame: false,
    resizable: false,
    // Over whatever the visitor works with, from which it takes no key.
    alwaysOnTop: true,
    focusable: false,
  };
}

/** The page that opened it fills it, and takes it along when it goes. It can't go anywhere by itself. */
export function confineLinkWindow(window: BrowserWindow, opener: AbortSignal | null): void {
  opener?.addEventListener('abort', () => {
    if (!window.isDestroyed()) window.destroy();
  });
  window.setMenuBarVisibility(false);
  window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  window.webContents.on('will-navigate', (event) => event.preventDefault());
}
