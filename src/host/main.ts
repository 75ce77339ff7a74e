import { mkdirSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import {
  app,
  BrowserWindow,
  desktopCapturer,
  Menu,
  net,
  powerMonitor,
  safeStorage,
  screen,
  session,
  shell,
  type Tray,
} from 'electron';
import { savedAccountJid } from '../common/jid';
import { createAppSound } from './app-sound/capture';
import {
  AT_LOGIN_FLAG,
  clipboardHandlers,
  createDesktop,
  isRefusedAtLogin,
  registerOpenAtLogin,
} from './desktop';
import { createDisplayCapture } from './display-capture';
import { createHistory } from './files/history';
import { createKeptFiles } from './files/kept-files';
import { createOmemoStore } from './files/omemo-store';
import { createProfile } from './files/profile';
import { createSaving } from './files/save-file';
import {
  applyIdentity,
  chooseFolders,
  MAIN_IDENTITY,
  PREVIEW_FLAG,
  PREVIEW_IDENTITY,
} from './identity';
import { takeInstallerPrefs } from './installer-prefs';
import { createLinkInput } from './link/input';
import { runHidden } from './link/run-hidden';
import { createTunnels } from './link/tunnels';
import { isSamePage } from './links';
import { createHostLog } from './log';
import { createMainWindow } from './main-window';
import { createNetFetch } from './net/net-fetch';
import { pageAddress } from './page';
import { createQuit } from './quit';
import { createHostRadar } from './radar/radar';
import { chooseSavePath } from './save-dialog';
import {
  onFlushDone,
  pageOfFrame,
  sendEvent,
  serveBridge,
  servePages,
  tellPage,
} from './serve-bridge';
import { createTray } from './tray';
import { type StartedUpdater, startUpdater } from './updater/start';
import { hostSystem } from './windows/system';

const isDevelopmentRun = !app.isPackaged;
const isPreviewMode = process.argv.includes(PREVIEW_FLAG);
const identity = isPreviewMode ? PREVIEW_IDENTITY : MAIN_IDENTITY;
const folders = chooseFolders(identity);
const page = pageAddress(isDevelopmentRun);
const isOwnPage = (url: string) => isSamePage(url, page);
const closeToTray = { on: true };
let tray: Tray | null = null;
let updater: StartedUpdater | null = null;

const log = createHostLog({
  folder: isDevelopmentRun ? join(import.meta.dirname, '..', 'logs') : join(folders.data, 'logs'),
  runtime: `electron=${process.versions.electron}`,
  openFolder,
});
const profile = createProfile({
  folder: folders.profile,
  log: log.main,
  secureStorage: safeStorage,
  openFolder,
});
const omemo = createOmemoStore({ folder: folders.profile, log: log.main });
const history = createHistory({ folder: folders.data, log: log.main });
const radar = createHostRadar({
  folder: folders.profile,
  request: (options) => net.request(options),
  log: (text) => log.write('radar', text),
});
const linkInput = createLinkInput({
  getSources: (options) => desktopCapturer.getSources(options),
  getDisplays: () => screen.getAllDisplays(),
  toPixels: (point) => screen.dipToScreenPoint(point),
});
const appSound = createAppSound({ tell: tellPage, log: log.main });

const quit = createQuit({
  windows: () => BrowserWindow.getAllWindows(),
  requestFlush: (window) => sendEvent(window, 'onAppFlush'),
  abandon: (window) => window.destroy(),
  settled: () =>
    Promise.all([profile, omemo, history, linkInput].map((service) => service.settled())),
  quit: () => app.quit(),
  log: log.main,
});
const window = createMainWindow({
  title: identity.windowTitle,
  page,
  isDevelopmentRun,
  log,
  onClose(closing) {
    if (quit.mayClose()) return true;
    // While the page writes, the window stays; the quit then closes it.
    if (quit.isQuitting()) return false;
    if (closeToTray.on || process.platform === 'darwin') {
      closing.hide();
      log.main('close → hidden to tray');
    } else app.quit();
    return false;
  },
});

// Only possible before the platform is ready.
if (profile.readSettings().disableHardwareAcceleration === true) app.disableHardwareAcceleration();
// Nobody sits at a computer that is seen from afar, and whoever asks for its screen has its user's choice.
app.commandLine.appendSwitch('disable-features', 'GetDisplayMediaRequiresUserActivation');
applyIdentity(identity);
serveBridge(
  {
    ...log.handlers,
    ...profile.handlers,
    ...omemo.handlers,
    ...history.handlers,
    ...createKeptFiles({ folder: folders.data, log: log.main }),
    ...radar.handlers,
    ...createDesktop({ window, closeToTray, log: log.main }),
  },
  isOwnPage,
);
servePages(
  {
    ...createNetFetch({
      request: (options) => net.request(options),
      resolveProxy: (url) => app.resolveProxy(url),
      log: log.main,
    }),
    ...createSaving({
      choosePath: (name) => chooseSavePath(name, window.current()),
      log: log.main,
    }),
    ...appSound.handlers,
  },
  isOwnPage,
);
onFlushDone(quit.handleFlushDone, isOwnPage);

// Any number of preview copies may run, also beside the main one.
if (isPreviewMode || app.requestSingleInstanceLock()) {
  app.on('second-instance', showMainWindow);
  app.on('before-quit', radar.stop);
  app.on('before-quit', linkInput.disarm);
  app.on('before-quit', appSound.stop);
  app.on('before-quit', quit.handleBeforeQuit);
  app.on('window-all-closed', () => {
    log.main('window-all-closed');
    if (!closeToTray.on && process.platform !== 'darwin') app.quit();
  });
  app.on('quit', () => tray?.destroy());
  app.whenReady().then(start);
} else app.quit();

function start(): void {
  powerMonitor.on('resume', () => {
    for (const open of BrowserWindow.getAllWindows()) sendEvent(open, 'onOsResume');
  });
  Menu.setApplicationMenu(null);
  applyIdentity(identity);
  attempt(() => mkdirSync(folders.profile, { recursive: true }));
  attempt(applySettings);
  attempt(() => {
    const files = `logFile=${log.path()} profile=${profile.handlers.profilePath()}`;
    log.main(`app ready hostname=${hostname()} ${files}`);
  });
  tray = createTray({ window, show: showMainWindow, quit: () => app.quit(), log: log.main });
  const updates = { folder: folders.data, isDevelopmentRun, hostLog: log, startAgain };
  if (!isPreviewMode) updater = attempt(() => startUpdater(updates)) ?? null;
  serveBridge(
    {
      ...clipboardHandlers,
      takeInstallerPrefs: () => takeInstallerPrefs(folders.data),
      ...createTunnels({
        run: runHidden,
        openExternal: (url) => shell.openExternal(url),
        log: (text) => log.write('link', text),
      }),
      ...updater?.handlers,
    },
    isOwnPage,
  );
  attempt(serveDisplayCapture);
  servePages(linkInput.handlers, isOwnPage);
  if (staysInTray()) {
    window.open({ isHidden: true }).catch(reportWindow);
    log.main('start with the system → hidden to tray');
  } else showMainWindow();
  attempt(startRadar);
  app.on('activate', showMainWindow);
}

async function openFolder(folder: string): Promise<void> {
  const refusal = await shell.openPath(folder);
  if (refusal) throw new Error(refusal);
}

/** A step whose failure costs only itself: the window opens also where no file can be written. */
function attempt<Result>(step: () => Result): Result | undefined {
  try {
    return step();
  } catch (error) {
    log.main(`start: ${error}`);
    return undefined;
  }
}

function applySettings(): void {
  const settings = profile.readSettings();
  if (typeof settings.closeToTray === 'boolean') closeToTray.on = settings.closeToTray;
  // To register it again would overrule the user. The application's own switch may.
  if (typeof settings.openAtLogin === 'boolean' && !isRefusedAtLogin()) {
    registerOpenAtLogin(settings.openAtLogin, log.main);
  }
}

function serveDisplayCapture(): void {
  const { handlers, decideDisplayCapture } = createDisplayCapture({
    getSources: (options) => desktopCapturer.getSources(options),
    hasComputerSound: hostSystem() === 'win32',
    log: log.main,
  });
  servePages(handlers, isOwnPage);
  session.defaultSession.setDisplayMediaRequestHandler(({ frame, audioRequested }, answer) => {
    decideDisplayCapture(pageOfFrame(frame), audioRequested)
      .catch((error) => {
        log.main(`display: ${error}`);
        return null;
      })
      .then(answer);
  });
}

function startRadar(): void {
  const account = profile.readAccount();
  const isOn = profile.readSettings().radarEnabled !== false;
  radar.start(isOn, account?.user ? savedAccountJid(account) : '');
}

/** Whoever starts the application wants to see it; the system only wants it to run. */
function staysInTray(): boolean {
  const isStartedBySystem = process.argv.includes(AT_LOGIN_FLAG);
  return isStartedBySystem && tray !== null && profile.readSettings().startMinimized !== false;
}

function showMainWindow(): void {
  // Started again while this process is still writing: the new one begins when it has ended.
  if (quit.isQuitting()) {
    if (!updater?.startAfterwards()) startAgain();
    return;
  }
  window.show().catch(reportWindow);
}

function startAgain(): void {
  app.relaunch({ args: process.argv.slice(1).filter((flag) => flag !== AT_LOGIN_FLAG) });
}

function reportWindow(error: unknown): void {
  log.main(`window failed: ${error}`);
}
