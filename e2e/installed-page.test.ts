import { type BrowserContext, type CDPSession, chromium } from 'playwright-core';
import { preview } from 'vite';
import { afterEach, expect, it } from 'vitest';
import { findChromium } from '../scripts/chromium.mjs';
import { endAll, LIMIT, logInAsNew, makeHome, startServer } from './app';
import { buildApp } from './build';

let context: BrowserContext | undefined;
let site: Awaited<ReturnType<typeof preview>> | undefined;
afterEach(async () => {
  await context?.close();
  await site?.close();
  await endAll();
});

/** How the browser's maker passes a push on to the page's worker, open or not. */
async function pushRoad(devTools: CDPSession, origin: string): Promise<() => Promise<void>> {
  const found = new Promise<string>((resolve) => {
    devTools.on('ServiceWorker.workerRegistrationUpdated', ({ registrations: [first] }) => {
      if (first) resolve(first.registrationId);
    });
  });
  await devTools.send('ServiceWorker.enable');
  const registrationId = await found;
  return async () => {
    await devTools.send('ServiceWorker.deliverPushMessage', { origin, registrationId, data: '' });
  };
}

it('can be installed, and is woken while nobody looks', async () => {
  const folder = makeHome();
  buildApp(folder, { VITE_PUSH_GATEWAY: 'push@household.test/gateway', VITE_WEB_PUSH_KEY: 'BA' });
  site = await preview({ root: folder, logLevel: 'warn', preview: { port: 0 } });
  const [address = ''] = site.resolvedUrls?.local ?? [];
  const server = await startServer(['mama']);
  // Browsers install nothing from a private window.
  context = await chromium.launchPersistentContext(makeHome(), {
    executablePath: findChromium() ?? undefined,
    args: [...server.chromiumFlags],
    viewport: { width: 390, height: 844 },
    permissions: ['notifications', 'local-network-access'],
  });
  const page = await context.newPage();
  const started = context.waitForEvent('serviceworker');
  await page.goto(address);
  const worker = await started;
  const devTools = await context.newCDPSession(page);
  const hindrances = async () => {
    const { installabilityErrors } = await devTools.send('Page.getInstallabilityErrors');
    return installabilityErrors.map(({ errorId }) => errorId);
  };
  await expect.poll(hindrances, LIMIT).toEqual([]);
  const notices = () =>
    worker.evaluate(async () => {
      const { registration } = globalThis as unknown as { registration: ServiceWorkerRegistration };
      return (await registration.getNotifications()).length;
    });
  // Nobody passes a push on to a worker that is still being installed.
  await page.evaluate(async () => void (await navigator.serviceWorker.ready));
  const push = await pushRoad(devTools, new URL(address).origin);
  await page.goto('about:blank');
  // Again, because the page that has just gone may still take a notice for seen.
  const pushUntilShown = async () => {
    await push();
    return notices();
  };
  await expect.poll(pushUntilShown, { ...LIMIT, interval: 500 }).toBe(1);
  await page.goto(address);
  await expect.poll(notices, LIMIT).toBe(0);

  await logInAsNew(page, 'mama', 'secret');
  await page.locator('.status-planet.ok').first().waitFor();
  await push();
  await page.locator('.status-planet.connecting').first().waitFor();
  await page.locator('.status-planet.ok').first().waitFor();

  // Phones show what comes while the page still runs only through its worker.
  await page.evaluate(() => {
    const refuse = { construct: () => Reflect.apply(Notification, undefined, []) };
    Object.assign(window, { Notification: new Proxy(Notification, refuse) });
  });
  await page.getByRole('button', { name: 'Паспорт' }).click();
  await page.getByRole('button', { name: 'Параметры' }).click();
  await page.getByRole('button', { name: 'Уведомления' }).click();
  await page.getByRole('button', { name: 'Тест' }).click();
  await expect.poll(notices, LIMIT).toBe(1);
});
