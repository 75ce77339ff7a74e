import { getBridge, getHostBridge } from '../bridge/bridge';
import { isNativeAndroid } from '../bridge/mobile';
import type { NotifyRequest } from '../common/bridge';
import { detectPlatform } from '../platform/detect';
import { appLog } from '../platform/log';
import { useSettings } from '../platform/settings';
import { isPhoneAgent } from '../visuals/motion';
import {
  areNoticesAllowed,
  initLocalNotifications,
  nativeIncomingMessage,
} from './local-notifications';

interface Forceable {
  /** Whatever the settings say. */
  force?: boolean;
}

let wasAsked = false;
/** The system may show none although it could. */
let hasHostRefused = false;

export function notificationsEnabled(): boolean {
  return useSettings.getState().showNotifications;
}

/**
 * A chat has one notification at most; a new one takes the place of the one before. false when none
 * was shown.
 */
export async function showDesktopNotification({
  force,
  ...notice
}: NotifyRequest & Forceable): Promise<boolean> {
  if (!force && !notificationsEnabled()) return false;
  try {
    const answer = await getBridge().notifyShow?.(notice);
    hasHostRefused = answer?.ok === false;
    return answer?.ok === true;
  } catch (error) {
    appLog.warn('ui', 'main notify failed', error);
    return false;
  }
}

/** Lets the user see what a notification looks like, whatever the settings say. */
export function showTrialNotification(title: string, body: string): Promise<boolean> {
  return isNativeAndroid()
    ? nativeIncomingMessage({ title, body, peer: '', ring: true })
    : showDesktopNotification({ title, body, force: true });
}

/** Takes away what tells of a chat that has been read. */
export function closeDesktopNotification(peerJid: string): void {
  getBridge()
    .notifyClose?.(peerJid)
    .catch((error) => appLog.warn('ui', 'notification not closed', error));
}

/** Lets the window's entry in the task bar ask for attention, or stop. */
export function flashWindow(on = true, { force }: Forceable = {}): void {
  if (on && !force && !notificationsEnabled()) return;
  getBridge()
    .windowFlash?.(on)
    .catch(() => {});
}

/** What system or browser say to notifications; "default" when nobody has been asked. */
export async function notificationLeave(): Promise<NotificationPermission | 'impossible'> {
  if (isNativeAndroid()) return (await areNoticesAllowed()) ? 'granted' : 'denied';
  const host = getHostBridge();
  if (host?.notifyShow) {
    if ((await host.notifyIsSupported?.()) === false) return 'impossible';
    return hasHostRefused ? 'denied' : 'granted';
  }
  if (typeof Notification === 'undefined') return 'impossible';
  // A phone's browser shows only what the worker of an installed page gives it.
  const needsWorker = isPhoneAgent() && Notification.permission === 'granted';
  const hasWorker = !needsWorker || (await navigator.serviceWorker?.getRegistration());
  return hasWorker ? Notification.permission : 'impossible';
}

/** What to do when none is shown. */
export async function wayToNotifications(): Promise<string> {
  if ((await notificationLeave()) === 'impossible') {
    return getHostBridge()
      ? 'Система не показывает уведомлений. Пока программа работает, слышен звук.'
      : 'Этот браузер не показывает уведомлений со страницы. Пока она открыта, слышен звук.';
  }
  return detectPlatform() === 'web' && !getHostBridge()
    ? 'Разрешите уведомления этой странице: значок слева от её адреса.'
    : 'Разрешите уведомления для OrvantaKinvora в настройках системы.';
}

/** A browser asks its user, at most once in a run. The desktop's own notifications need no leave. */
export async function ensureNotifyPermission(): Promise<boolean> {
  if (isNativeAndroid()) return initLocalNotifications();
  if (getHostBridge()?.notifyShow) return true;
  if (typeof Notification === 'undefined') return false;
  if (Notification.permission !== 'default' || wasAsked) {
    return Notification.permission === 'granted';
  }
  wasAsked = true;
  try {
    const answer = await Notification.requestPermission();
    appLog.info('ui', 'notification permission', { answer });
    return answer === 'granted';
  } catch (error) {
    appLog.warn('ui', 'notification permission failed', error);
    return false;
  }
}
