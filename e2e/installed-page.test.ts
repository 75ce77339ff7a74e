import { type BrowserContext, chromium } from 'playwright-core';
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

it('can be installed, and shows notices where only its worker may', async () => {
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
  // The line breaks after everything that a login needs.
  await page.route(/InstallBanner-.*\.js$/, (route) => route.abort());
  await page.goto(address, { waitUntil: 'networkidle' });
  expect(await page.getByLabel('Логин').isVisible()).toBe(true);
  await page.unrouteAll();
  await page.reload();
  const devTools = await context.newCDPSession(page);
  const hindrances = async () => {
    const { installabilityErrors } = await devTools.send('Page.getInstallabilityErrors');
    return installabilityErrors.map(({ errorId }) => errorId);
  };
  await expect.poll(hindrances, LIMIT).toEqual([]);
  const notices = () =>
    page.evaluate(async () => {
      const registration = await navigator.serviceWorker.ready;
      return (await registration.getNotifications()).length;
    });

  await logInAsNew(page, 'mama', 'secret');
  await page.locator('.status-planet.ok').first().waitFor();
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
