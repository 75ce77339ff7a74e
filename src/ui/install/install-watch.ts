import { isStandalone } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { askPersistentStorage } from '../../platform/persistent-storage';
import { initWebServiceWorker } from '../../session/status/web-updates';

const IN_APP_BROWSERS =
  /FBAN|FBAV|Instagram|Line\/|MicroMessenger|WhatsApp|TikTok|Snapchat|GSA\/|; wv\)/i;

let isWatching = false;

/** An installed page keeps what it stores, and is woken. Browsers other than Safari offer it themselves. */
export function initInstallWatch(): void {
  if (isWatching) return;
  isWatching = true;
  const manifest = Object.assign(document.createElement('link'), {
    rel: 'manifest',
    href: `${import.meta.env.BASE_URL}manifest.json`,
  });
  document.head.append(manifest);
  initWebServiceWorker().catch((error) => appLog.warn('app', 'no worker for the page', error));
  window.addEventListener('appinstalled', () => void askPersistentStorage());
  if (isStandalone()) void askPersistentStorage();
}

/** An iPad says that it is a Mac, but no Mac has a touch screen. */
export function isIos(): boolean {
  const { userAgent, maxTouchPoints } = navigator;
  return (
    /iPad|iPhone|iPod/.test(userAgent) || (userAgent.includes('Macintosh') && maxTouchPoints > 1)
  );
}

/** Whether another app shows the page, where nothing can be put on the home screen. */
export function isInAppBrowser(): boolean {
  return IN_APP_BROWSERS.test(navigator.userAgent);
}
