import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { app, clipboard, Notification } from 'electron';
import type { HostHandlers } from '../common/bridge';
import { isRecord } from '../common/record';
import { findAppIcon } from './icons';
import { bringForward, type MainWindow } from './main-window';
import { sendEvent } from './serve-bridge';

/** Among the arguments when the system starts the application, and not the user. */
export const AT_LOGIN_FLAG = '--at-login';

const LONGEST_CLIPBOARD_TEXT = 16_000;
const LONGEST_TITLE = 120;
const LONGEST_BODY = 250;
const MOST_NOTIFICATIONS = 100;
/** The system says soon that it shows no notifications, and nothing when it does. */
const REFUSAL_LIMIT_MS = 500;

type DesktopMember =
  | 'notifyIsSupported'
  | 'notifyShow'
  | 'notifyClose'
  | 'windowFlash'
  | 'windowFocus'
  | 'windowIsFocused'
  | 'windowMinimize'
  | 'windowToggleMaximize'
  | 'windowClose'
  | 'windowIsMaximized'
  | 'windowTitleBar'
  | 'setOpenAtLogin'
  | 'getOpenAtLogin'
  | 'setCloseToTray'
  | 'getCloseToTray';

interface DesktopOptions {
  window: MainWindow;
  /** Whether closing the main window only hides it. The page saves it, the host reads it. */
  closeToTray: { on: boolean };
  log: (text: string) => void;
}

/** What the page does with its window and the desktop. */
export function createDesktop({ window, closeToTray, log }: DesktopOptions) {
  /** One that nothing refers to any more would lose its click. */
  let shown: { peer: string; notification: Notification }[] = [];

  function takeAway(peer: string): void {
    const isOf = (one: { peer: string }) => peer !== '' && one.peer === peer;
    for (const { notification } of shown.filter(isOf)) notification.close();
    shown = shown.filter((one) => !isOf(one));
  }

  return {
    notifyIsSupported: () => Notification.isSupported(),

    async notifyShow(request) {
      if (!Notification.isSupported()) {
        log('Notification unsupported');
        return { ok: false };
      }
      const { title, body, peerJid } = isRecord(request) ? request : {};
      const peer = textOf(peerJid);
      const shownTitle = (textOf(title) || 'OrvantaKinvora').slice(0, LONGEST_TITLE);
      const notification = new Notification({
        title: shownTitle,
        body: textOf(body).slice(0, LONGEST_BODY),
        // The page plays its own sounds.
        silent: true,
        icon: findAppIcon(),
      });
      notification.on('click', () => {
        const open = window.current();
        if (!open) return;
        // First, because whatever the window shows when it comes forward counts as read.
        if (peer) sendEvent(open, 'onNotifyClick', { peerJid: peer });
        bringForward(open);
      });
      const refused = once(notification, 'failed').then(() => true);
      takeAway(peer);
      notification.show();
      shown.push({ peer, notification });
      if (shown.length > MOST_NOTIFICATIONS) shown.shift();
      const ok = !(await Promise.race([refused, sleep(REFUSAL_LIMIT_MS, false)]));
      log(`notify ${ok ? 'shown' : 'refused'}`);
      return { ok };
    },

    notifyClose(peerJid) {
      takeAway(textOf(peerJid));
      return { ok: true };
    },

    windowFlash(on) {
      const open = window.current();
      if (!open) return { ok: false };
      try {
        open.flashFrame(on !== false);
        return { ok: true };
      } catch (error) {
        log(`flash failed ${error}`);
        return { ok: false };
      }
    },

    windowFocus() {
      const open = window.current();
      if (open) bringForward(open);
      return { ok: open !== null };
    },

    windowIsFocused() {
      const open = window.current();
      return Boolean(open?.isFocused() && !open.isMinimized());
    },

    windowMinimize() {
      const open = window.current();
      open?.minimize();
      return { ok: open !== null };
    },

    windowToggleMaximize() {
      const open = window.current();
      if (open?.isMaximized()) open.unmaximize();
      else open?.maximize();
      return { ok: open !== null, maximized: open?.isMaximized() ?? false };
    },

    windowClose() {
      const open = window.current();
      open?.close();
      return { ok: open !== null };
    },

    windowIsMaximized: () => window.current()?.isMaximized() ?? false,
    windowTitleBar: () => ({ ok: true }),

    setOpenAtLogin(on) {
      try {
        return { ok: true, openAtLogin: registerOpenAtLogin(Boolean(on), log) };
      } catch (error) {
        log(`setOpenAtLogin failed ${error}`);
        return { ok: false, error: String(error) };
      }
    },

    getOpenAtLogin() {
      try {
        return { openAtLogin: isOpenAtLogin() && !isRefusedAtLogin() };
      } catch {
        return { openAtLogin: false };
      }
    },

    setCloseToTray(on) {
      closeToTray.on = Boolean(on);
      log(`closeToTray=${closeToTray.on}`);
      return { ok: true, closeToTray: closeToTray.on };
    },

    getCloseToTray: () => ({ closeToTray: closeToTray.on }),
  } satisfies HostHandlers<DesktopMember>;
}

export const clipboardHandlers = {
  clipboardReadText: async () => (await clipboard.readText()).slice(0, LONGEST_CLIPBOARD_TEXT),
  async clipboardWriteText(text) {
    if (typeof text !== 'string' || text.length > LONGEST_CLIPBOARD_TEXT) return false;
    await clipboard.writeText(text);
    return true;
  },
} satisfies HostHandlers<'clipboardReadText' | 'clipboardWriteText'>;

/** Answers what the system says afterwards, which need not be what was asked for. */
export function registerOpenAtLogin(openAtLogin: boolean, log: (text: string) => void): boolean {
  app.setLoginItemSettings({ openAtLogin, ...thisProgram() });
  const effective = isOpenAtLogin();
  log(`openAtLogin=${openAtLogin} effective=${effective}`);
  return effective;
}

/** Whether the user has switched the registered start off in the system's own list. */
export function isRefusedAtLogin(): boolean {
  const { launchItems = [] } = app.getLoginItemSettings(thisProgram());
  return launchItems.some(({ enabled }) => !enabled);
}

function isOpenAtLogin(): boolean {
  return app.getLoginItemSettings(thisProgram()).openAtLogin;
}

function thisProgram() {
  const args = app.isPackaged ? [AT_LOGIN_FLAG] : [app.getAppPath(), AT_LOGIN_FLAG];
  return { path: process.execPath, args };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
