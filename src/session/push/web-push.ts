/*
 * Gives a browser page an address for pushes and reports on its state. Starting asks for
 * permission, brings up the service worker, takes the browser's subscription and hands it to the
 * registration module, with the endpoint as token. Eight seconds later the gateway's confirmation
 * is judged: without one, a mark in stored text makes the next start replace the subscription.
 * Logout ends the subscription, and the diagnostics put the same state into Russian lines for the
 * user.
 */
import { BuildConfig } from '../../platform/build';
import { isStandalone } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { storedText } from '../../platform/stored-text';
import { initWebServiceWorker } from '../status/web-updates';
import {
  checkServerPushSupport,
  getPushState,
  notePushFailure,
  type PushState,
  STALE_KEY,
  takePushAddress,
} from './registration';

const CONFIRMATION_LIMIT_MS = 8_000;

/** An installed page is woken through its browser's maker, who can't read what is sealed. */
export async function initWebPush(): Promise<void> {
  if (!('serviceWorker' in navigator) || !('PushManager' in window)) {
    notePushFailure('web push missing', new Error('браузер не умеет Web Push'));
    return;
  }
  // After a refusal no address is taken, so the token stays null. That is how initPush notices a
  // permission granted later and runs this again.
  const permission = await Notification.requestPermission();
  if (permission !== 'granted') {
    const standalone = isStandalone();
    appLog.info('push', 'web permission denied', { permission, standalone });
    notePushFailure('web permission denied', new Error('нет разрешения на уведомления'));
    return;
  }
  // The worker must be started first: `ready` stays pending for as long as the page has no active
  // worker.
  await initWebServiceWorker();
  const { pushManager } = await navigator.serviceWorker.ready;
  const { endpoint, keys } = (await subscribe(pushManager)).toJSON();
  if (!endpoint || !keys?.p256dh || !keys.auth) throw new Error('подписка без ключей');
  const { p256dh, auth } = keys;
  await takePushAddress({ token: endpoint, platform: 'webpush', keys: { p256dh, auth } });
  void checkServerPushSupport();
  // The wait begins once takePushAddress is through. That one catches a failed sending itself, so
  // an address that never got out is judged here too and marked for renewal.
  setTimeout(judgeSubscription, CONFIRMATION_LIMIT_MS, endpoint);
}

/** Nobody reaches this browser any more; the next start subscribes anew. */
export async function unsubscribe(): Promise<void> {
  // getRegistration answers undefined where no worker exists, while `ready` would leave the
  // logout's cleanup hanging.
  const registration = await navigator.serviceWorker?.getRegistration();
  await (await registration?.pushManager.getSubscription())?.unsubscribe();
}

export async function describeWebPush({ gatewayAck, error }: PushState): Promise<string> {
  const lines = [
    isStandalone()
      ? 'запущено как приложение: да'
      : 'запущено как приложение: НЕТ – откройте с ярлыка на домашнем экране, из вкладки уведомления не работают',
  ];
  if (!('Notification' in window)) {
    return [...lines, 'уведомления: браузер их не поддерживает'].join('\n');
  }
  lines.push(`разрешение: ${PERMISSIONS[Notification.permission]}`);
  lines.push(...(await describeSubscription()));
  lines.push(`шлюз подтвердил адрес: ${gatewayAck ? 'да' : 'НЕТ'}`);
  if (error) lines.push(`последняя ошибка: ${error}`);
  return lines.join('\n');
}

const PERMISSIONS = {
  granted: 'выдано',
  denied: 'ЗАПРЕЩЕНО – снять можно только удалив и добавив ярлык заново',
  default: 'НЕ СПРАШИВАЛИ – нажмите «Включить уведомления»',
};

async function describeSubscription(): Promise<string[]> {
  try {
    const registration = await navigator.serviceWorker.getRegistration();
    const subscription = await registration?.pushManager.getSubscription();
    const lines = [
      `служебный обработчик: ${registration ? 'есть' : 'НЕТ'}`,
      `подписка: ${subscription ? 'есть' : 'НЕТ'}`,
    ];
    if (subscription) lines.push(`адрес подписки: ${hostOf(subscription.endpoint)}`);
    return lines;
  } catch (error) {
    // A failure becomes a line of its own, so the gateway's confirmation and the last error are
    // still shown.
    return [`обработчик: ошибка ${error instanceof Error ? error.message : error}`];
  }
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).host : '?';
}

async function subscribe(pushManager: PushManager): Promise<PushSubscription> {
  let subscription = await pushManager.getSubscription();
  if (subscription && storedText.read(STALE_KEY) === '1') {
    appLog.warn('push', 'подписка не подтверждалась – берём новую');
    // Even if this fails, a subscription is asked for again. The mark goes now, and
    // judgeSubscription sets it anew if the next address stays unconfirmed.
    await subscription.unsubscribe().catch(() => {});
    storedText.write(STALE_KEY, null);
    subscription = null;
  }
  const options = { userVisibleOnly: true, applicationServerKey: BuildConfig.webPushKey };
  return subscription ?? pushManager.subscribe(options);
}

function judgeSubscription(endpoint: string): void {
  const { token, gatewayAck } = getPushState();
  // Another account has come meanwhile, and its own start judges.
  if (token !== endpoint) return;
  if (!gatewayAck) {
    appLog.warn('push', 'шлюз не подтвердил адрес – пометили подписку на замену');
  }
  // A confirmation after the limit still helps: notePushAck clears the mark whenever it comes.
  storedText.write(STALE_KEY, gatewayAck ? null : '1');
}
