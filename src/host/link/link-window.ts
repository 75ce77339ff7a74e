import type { BrowserWindow, BrowserWindowConstructorOptions, HandlerDetails } from 'electron';
import { findAppIcon } from '../icons';

/** The frame name under which the page opens the remote desktop's window. */
const LINK_WINDOW_NAME = 'orvanta-link';

export function isLinkWindow({ url, frameName }: HandlerDetails): boolean {
  return url === 'about:blank' && frameName === LINK_WINDOW_NAME;
}

export function linkWindowOptions(): BrowserWindowConstructorOptions {
  return {
    width: 1280,
    height: 800,
    minWidth: 640,
    minHeight: 420,
    title: 'Link',
    backgroundColor: '#0f1419',
    autoHideMenuBar: true,
    icon: findAppIcon(),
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
