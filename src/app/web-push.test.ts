import type { Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { BuildConfig } from '../platform/build';
import { logoutXmpp } from '../session/logout';
import { getPushState } from '../session/push/registration';
import { webPushDiagnostics } from '../session/push/start';
import { connectPeer, householdAccounts } from '../session/testing';
import { leave, logIn } from './testing/client';
import { drawApp } from './testing/screen';

const LIMIT = { timeout: 20_000 };

let root: Root;

afterEach(async () => {
  root.unmount();
  await leave();
  Object.assign(BuildConfig, { pushGateway: '', webPushKey: '' });
  vi.restoreAllMocks();
});

/** The browser's maker, whom no test can reach: hands out addresses, and takes them back. */
function standInForMaker() {
  let count = 0;
  let current: object | null = null;
  const unsubscribe = vi.fn(async () => {
    current = null;
    return true;
  });
  const create = () => {
    count += 1;
    const endpoint = `https://push.household.test/${count}`;
    return {
      unsubscribe,
      toJSON: () => ({ endpoint, keys: { p256dh: 'public', auth: 'secret' } }),
    };
  };
  vi.spyOn(PushManager.prototype, 'getSubscription').mockImplementation(
    async () => current as never,
  );
  vi.spyOn(PushManager.prototype, 'subscribe').mockImplementation(async () => {
    current = create();
    return current as never;
  });
  return { unsubscribe };
}

it('wakes an installed page once its user agrees, and takes another address when nobody confirms', async () => {
  const { papa, stranger } = await householdAccounts();
  const gateway = await connectPeer(stranger, 'gateway');
  const heard: string[] = [];
  gateway.on('stanza', (stanza) => heard.push(stanza.toString()));
  Object.assign(BuildConfig, { pushGateway: `${stranger.jid}/gateway`, webPushKey: 'key' });
  const maker = standInForMaker();
  let permission: NotificationPermission = 'default';
  vi.spyOn(Notification, 'permission', 'get').mockImplementation(() => permission);
  vi.spyOn(Notification, 'requestPermission').mockImplementation(async () => permission);
  Object.defineProperty(navigator, 'standalone', { value: true, configurable: true });

  root = await drawApp();
  await logIn(papa);
  await vi.waitFor(() => expect(getPushState().error).toBe('нет разрешения на уведомления'), LIMIT);
  permission = 'granted';
  await page.getByRole('button', { name: 'Разрешить' }).click();
  const address = (number: number) =>
    `<token>https://push.household.test/${number}</token><platform>webpush</platform><jid>${papa.jid}</jid><p256dh>public</p256dh><auth>secret</auth>`;
  await vi.waitFor(() => expect(heard.join()).toContain(address(1)), LIMIT);
  await vi.waitFor(() => expect(localStorage.getItem('ruredazidar-push-stale')).toBe('1'), LIMIT);
  expect(await webPushDiagnostics()).toContain('подписка: есть');

  await leave();
  await logIn(papa);
  await vi.waitFor(() => expect(heard.join()).toContain(address(2)), LIMIT);
  await logoutXmpp();
  await vi.waitFor(() => expect(maker.unsubscribe).toHaveBeenCalledTimes(2));
  await gateway.stop();
});
