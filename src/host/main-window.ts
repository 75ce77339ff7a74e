import { join } from 'node:path';
import { app, BrowserWindow, screen, shell } from 'electron';
import { redactLogText } from '../common/redact';
import { setUpEditMenu } from './edit-menu';
import { findAppIcon } from './icons';
import { confineLinkWindow, linkWindowOptions } from './link/link-window';
import { isOpenableExternalUrl, isSamePage } from './links';
import type { HostLog } from './log';
import { loadPage } from './page';
import { pageOfFrame, sendEvent } from './serve-bridge';
import { fitWindow } from './window-size';

const RELOAD_GAP_MS = 10_000;

interface MainWindowOptions {
  title: string;
  page: string;
  isDevelopmentRun: boolean;
  log: HostLog;
  /** Decides what a close does: true lets the window go. */
  onClose: (window: BrowserWindow) => boolean;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

/** The one window in which the client runs; it is made again when it is needed and gone. */
export function createMainWindow({
  title,
  page,
  isDevelopmentRun,
  log,
  onClose,
}: MainWindowOptions) {
  let main: BrowserWindow | null = null;

  async function open({ isHidden = false } = {}): Promise<void> {
    const window = new BrowserWindow({
      ...fitWindow(screen.getPrimaryDisplay().workAreaSize),
      title,
      backgroundColor: '#0f1419',
      show: false,
      // The client draws its own title bar on Windows only; it takes other systems for a browser.
      frame: process.platform !== 'win32',
      autoHideMenuBar: true,
      icon: findAppIcon(),
      webPreferences: {
        preload: join(import.meta.dirname, 'preload.cjs'),
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
        spellcheck: true,
      },
    });
    main = window;
    setUpEditMenu(window, log.main);
    window.setMenuBarVisibility(false);
    window.on('close', (event) => {
      if (!onClose(window)) event.preventDefault();
    });
    // Windows ends the user's session without asking the application to quit.
    window.on('query-session-end', () => app.quit());
    window.on('closed', () => {
      if (main === window) main = null;
    });
    window.on('focus', () => window.flashFrame(false));
    window.on('maximize', () => sendEvent(window, 'onWindowMaximized', true));
    window.on('unmaximize', () => sendEvent(window, 'onWindowMaximized', false));
    if (!isHidden) window.once('ready-to-show', () => window.show());
    keepOnPage(window);
    watchPage(window);
    await loadPage(window, page, isDevelopmentRun, log);
  }

  /** The bridge on this page answers with the password and the private keys. */
  function keepOnPage({ webContents }: BrowserWindow): void {
    webContents.on('will-navigate', (event) => {
      if (isSamePage(event.url, page)) return;
      event.preventDefault();
      openOutside(event.url);
    });
    webContents.setWindowOpenHandler((request) => {
      const options = linkWindowOptions(request, screen.getPrimaryDisplay().bounds);
      if (options) return { action: 'allow', overrideBrowserWindowOptions: options };
      openOutside(request.url);
      return { action: 'deny' };
    });
    webContents.on('did-create-window', (created) =>
      confineLinkWindow(created, pageOfFrame(webContents.mainFrame)),
    );
  }

  function openOutside(url: string): void {
    if (isOpenableExternalUrl(url)) {
      shell.openExternal(url).catch((error) => log.main(`openExternal failed ${error}`));
    } else {
      log.main(`openExternal blocked scheme=${url.split(':', 1)[0]?.slice(0, 20)}`);
    }
  }

  function watchPage({ webContents }: BrowserWindow): void {
    webContents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
      const source = `console.${level === 'warning' ? 'warn' : level}`;
      log.write(source, `${redactLogText(message)} (${redactLogText(sourceId)}:${lineNumber})`);
    });
    let lastReload = Number.NEGATIVE_INFINITY;
    webContents.on('render-process-gone', (_event, details) => {
      log.main(`RENDER-GONE ${JSON.stringify(details)}`);
      // A page that is lost again at once waits until the user asks for the window.
      if (performance.now() - lastReload < RELOAD_GAP_MS) return;
      lastReload = performance.now();
      webContents.reload();
    });
    // The host has decided about the close already, and what is pending has been written.
    webContents.on('will-prevent-unload', (event) => event.preventDefault());
  }

  /** The main window, or else the first one. */
  function current(): BrowserWindow | null {
    return main ?? BrowserWindow.getAllWindows()[0] ?? null;
  }

  async function show(): Promise<void> {
    const window = current();
    if (!window) return open();
    if (window.webContents.isCrashed()) window.webContents.reload();
    bringForward(window);
  }

  return { open, current, show };
}

export function bringForward(window: BrowserWindow): void {
  if (window.isMinimized()) window.restore();
  window.show();
  window.focus();
}
