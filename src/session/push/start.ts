import { phonePlugin } from '../../bridge/mobile';
import { currentAccount, perAccount } from '../../chats/account';
import { isWeb } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { wakeFromPush } from '../connection';
import { gatewayJid } from './gateway';
import {
  announceAddress,
  checkServerPushSupport,
  getPushState,
  mayBeWoken,
  notePushFailure,
  takePushAddress,
} from './registration';

const ofAccount = perAccount(() => ({ isStarted: false }));
let listening: Promise<unknown> | null = null;
let dropping: Promise<unknown> = Promise.resolve();

/**
 * Online step: this device is woken for the account. The user is asked for leave once; later calls
 * send what a broken line has kept back.
 */
export async function initPush(): Promise<void> {
  const start = ofAccount();
  if (!gatewayJid() || !currentAccount().jid) return;
  // Where the user has agreed only now, the first try has ended at that.
  const isAllowed = globalThis.Notification?.permission === 'granted';
  const isDue = isWeb() && isAllowed && !getPushState().token;
  if (start.isStarted && !isDue) return announceAddress();
  start.isStarted = true;
  await dropping;
  try {
    if (isWeb()) await (await import('./web-push')).initWebPush();
    else await startPhonePush();
  } catch (error) {
    notePushFailure('init failed', error);
  }
}

/** What keeps pushes from an installed page, for its user. */
export async function webPushDiagnostics(): Promise<string> {
  const { describeWebPush } = await import('./web-push');
  return describeWebPush(getPushState());
}

/**
 * The user has logged out. The address dies, for the gateway and for a server that couldn't be told:
 * whoever logs in next gets another one. The logout doesn't wait for it.
 */
export function dropPushAddress(): void {
  if (!gatewayJid()) return;
  dropping = endAddress().catch((error) => appLog.warn('push', 'address kept', error));
  // A phone without a network says that it has done it, and forgets it.
  if (mayBeWoken()) window.addEventListener('online', repeatDrop, { once: true });
}

function repeatDrop(): void {
  if (!currentAccount().jid) dropPushAddress();
}

async function endAddress(): Promise<void> {
  if (isWeb()) await (await import('./web-push')).unsubscribe();
  else await phonePlugin('PushNotifications')?.unregister();
}

async function startPhonePush(): Promise<void> {
  const phone = phonePlugin('PushNotifications');
  if (!phone) return;
  listening ??= Promise.all([
    phone.addListener('registration', ({ value }) => {
      appLog.info('push', 'fcm token received', { length: value.length });
      void takePushAddress({ token: value, platform: 'fcm' });
    }),
    phone.addListener('registrationError', ({ error }) => {
      notePushFailure('registration error', new Error(error));
    }),
    phone.addListener('pushNotificationReceived', ({ data }) => {
      appLog.info('push', 'push received', data);
      wakeFromPush();
    }),
  ]);
  await listening;
  const { receive } = await phone.requestPermissions();
  if (receive !== 'granted') {
    notePushFailure('permission denied', new Error('нет разрешения на уведомления'));
    return;
  }
  await phone.register();
  void checkServerPushSupport();
}
