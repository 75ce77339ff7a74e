/*
 * Checks how the desktop application ends: it asks the page to write what is left, waits a limited
 * time, and exits with code 0. The tests start a real application, make its page answer twice,
 * never or properly, and then read the exit code and the log. Waiting for a log line is how they
 * act in the middle of a quit.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { endAll, launch } from './app';

afterEach(endAll);

async function start() {
  const app = launch();
  const page = await app.page();
  await page.waitForSelector('#root > *');
  return { app, page };
}

it('quits once when the page answers twice', async () => {
  const { app, page } = await start();
  await page.evaluate(() => {
    for (const _ of [1, 2]) ruredazidar.onAppFlush(async () => undefined);
  });
  expect(await app.quit()).toBe(0);
  expect(app.log().match(/выход: дозапись/g)).toHaveLength(1);
  expect(app.log()).toContain('выход: дозапись завершена');
});

it('waits four seconds for a page that never answers, also when asked twice', async () => {
  const { app, page } = await start();
  // The endless loop starts from a timer, so evaluate can return before the page is blocked for
  // good.
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    });
  });
  const startedAt = performance.now();
  app.chooseInTray(2);
  await app.waitForLog('выход: прошу страницу дописать');
  app.chooseInTray(2);
  expect(await app.ended).toBe(0);
  const seconds = (performance.now() - startedAt) / 1000;
  expect(seconds).toBeGreaterThan(4);
  expect(app.log().match(/выход: дозапись/g)).toHaveLength(1);
  expect(app.log()).toContain('выход: дозапись не дождались, выходим');
});

it('starts again after a quit when it was asked to during it', async () => {
  const { app, page } = await start();
  await page.evaluate(() => {
    setTimeout(() => {
      for (;;);
    });
  });
  app.chooseInTray(2);
  await app.waitForLog('выход: прошу страницу дописать');
  // The second launch on the same home ends by itself with 0; it only leaves its request with the
  // application that is quitting.
  expect(await launch({ home: app.home }).ended).toBe(0);
  expect(await app.ended).toBe(0);
  // The ended process left its debugging port in this file, and the restarted one has to be found
  // by a new port.
  rmSync(join(app.data, 'Chromium', 'DevToolsActivePort'), { force: true });
  const again = await app.page();
  await again.waitForSelector('#root > *');
  await again.evaluate(() => ruredazidar.setCloseToTray(false));
  // Closes as a user would, with the page's unload handlers run.
  await again.close({ runBeforeUnload: true });
  await app.waitForLog('выход: дозапись завершена');
});

it('lets the page write before the last window closes with close-to-tray off', async () => {
  const { app, page } = await start();
  await page.evaluate(() => {
    ruredazidar.onAppFlush(async () => ruredazidar.logWrite('written at the end'));
    return ruredazidar.setCloseToTray(false);
  });
  await page.close({ runBeforeUnload: true });
  expect(await app.ended).toBe(0);
  expect(app.log()).toContain('written at the end');
});
