import { type Browser, chromium, type Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { findChromium } from '../scripts/chromium.mjs';
import { LIMIT } from './app';
import { APP_FOLDER } from './build';

let browser: Browser | undefined;
afterEach(() => browser?.close());

/** The built client as a plain browser shows it. */
async function openClient(prepare: (page: Page) => Promise<unknown>): Promise<Page> {
  const args = ['--allow-file-access-from-files'];
  browser = await chromium.launch({ executablePath: findChromium() ?? undefined, args });
  const page = await browser.newPage();
  await prepare(page);
  await page.goto(`file://${APP_FOLDER}/dist/index.html`);
  return page;
}

it('starts on a frozen bridge of another desktop system and uses it', async () => {
  const lines: string[] = [];
  const page = await openClient(async (page) => {
    await page.exposeFunction('noteLine', (line: string) => lines.push(line));
    await page.addInitScript(() => {
      const account = { user: 'mama', domain: 'household.test', rememberPassword: false };
      const bridge = Object.freeze({
        platform: 'linux',
        version: '0.1.0',
        logWrite: Reflect.get(globalThis, 'noteLine'),
        profileLoad: async () => ({ path: '', settings: {}, account, updatedAt: '' }),
      });
      Object.defineProperty(globalThis, 'ruredazidar', { value: bridge });
    });
  });
  // The login form shows the name that only the bridge can have told.
  await expect.poll(() => page.locator('input').first().inputValue(), LIMIT).toBe('mama');
  expect(lines.join()).toContain('MARKER|BOOT');
  expect(await page.getAttribute('html', 'data-platform')).toBe('web');
});

it('says so when it could not be loaded, and loads again', async () => {
  let isLost = true;
  const page = await openClient((page) =>
    page.route(/\/main-[^/]*\.js$/, (route) => (isLost ? route.abort() : route.continue())),
  );
  await page.getByRole('alert').waitFor();
  isLost = false;
  await page.getByRole('button').click();
  await page.getByRole('button', { name: 'Войти', exact: true }).waitFor();
});
