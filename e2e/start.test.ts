/*
 * Starts the real application through `launch` and checks how it behaves at its first start, in
 * the tray, when started again and after a lost page. What the page can see is asked with
 * `page.evaluate`; the rest is read from the log and the exit code. Tests about a second start
 * pass the same `home` on, so that the later launch meets what the first one has left there or
 * still holds.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, makeHome } from './app';

afterEach(endAll);

it('shows the first screen and answers on a bridge that the page cannot change', async () => {
  const app = launch();
  const page = await app.page();
  await page.waitForSelector('#root > *');
  const tampering = await page.evaluate(async () => {
    const attempts = [
      () => Object.assign(ruredazidar, { platform: 'linux' }),
      () => Object.assign(globalThis, { ruredazidar: {} }),
      () => Reflect.deleteProperty(globalThis, 'ruredazidar') || Promise.reject(),
    ];
    // The async wrapper turns a throw into a rejection, so that one failed attempt does not end
    // the others. `Object.assign` throws where a property cannot be set, but
    // `Reflect.deleteProperty` only answers false, hence the `Promise.reject()` behind it.
    const outcomes = await Promise.allSettled(attempts.map(async (attempt) => attempt()));
    return outcomes.map(({ status }) => status);
  });
  expect(tampering).toEqual(['rejected', 'rejected', 'rejected']);
  expect(await page.evaluate(() => [ruredazidar.platform, ruredazidar.version])).toEqual([
    'win32',
    '0.1.0',
  ]);
  const logPath = await page.evaluate(() => ruredazidar.logPath());
  expect(readFileSync(logPath, 'utf8')).toContain('MARKER|BOOT');
  expect(await app.quit()).toBe(0);
});

it('opens its window also where it can write neither log nor profile', async () => {
  const home = makeHome();
  // A file under the folder's name makes it impossible to create anything beneath, even for a user
  // whom missing permissions would not stop.
  writeFileSync(join(home, 'Documents'), 'a file in the place of the folder');
  mkdirSync(join(home, 'RuredazIdar'));
  writeFileSync(join(home, 'RuredazIdar', 'logs'), 'another');
  const page = await launch({ home, errors: 'ignore' }).page();
  await page.waitForSelector('#root > *');
});

it('answers no page but its own', async () => {
  const app = launch();
  const page = await app.page();
  await page.goto('data:text/html,another page');
  const answers = await page.evaluate(() => {
    // Not awaited, because its effect would show only in the log, which is read after the two
    // other calls have settled.
    ruredazidar.logWrite('written by another page');
    return Promise.allSettled([ruredazidar.profileLoad(), ruredazidar.windowClose()]);
  });
  expect(answers.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(app.log()).not.toContain('written by another page');
});

it('brings the first window forward when it is started again, and ends', async () => {
  const app = launch();
  const page = await app.page();
  await page.waitForSelector('#root > *');
  // As the window's own button does.
  await page.close({ runBeforeUnload: true });
  await app.waitForLog('close → hidden to tray');
  expect(await page.evaluate(() => ruredazidar.windowIsFocused())).toBe(false);

  const second = launch({ home: app.home });
  expect(await second.ended).toBe(0);
  await expect.poll(() => page.evaluate(() => ruredazidar.windowIsFocused()), LIMIT).toBe(true);
  // With `g` the match holds each occurrence. Without it the length would be 1 however often the
  // line had been written.
  expect(app.log().match(/app ready/g)).toHaveLength(1);
});

it('stays in the tray when the system starts it, until somebody wants to see it', async () => {
  const home = makeHome();
  const start = async (...flags: string[]) => {
    const app = launch({ home, flags });
    const page = await app.page();
    await page.waitForSelector('#root > *');
    const isSeen = () => page.evaluate(() => ruredazidar.windowIsFocused());
    return { app, page, isSeen };
  };
  const system = await start('--at-login');
  await system.app.waitForLog('start with the system → hidden to tray');
  expect(await system.isSeen()).toBe(false);
  expect(await launch({ home }).ended).toBe(0);
  await expect.poll(system.isSeen, LIMIT).toBe(true);
  // Saved before quitting, because the next start in this home has to find it: the same flag then
  // leads to a window that is seen.
  await system.page.evaluate(() => ruredazidar.profileSaveSettings({ startMinimized: false }));
  await system.app.quit();

  const always = await start('--at-login');
  await expect.poll(always.isSeen, LIMIT).toBe(true);
});

it('starts preview copies beside the application and beside each other', async () => {
  const home = makeHome();
  const app = launch({ home });
  const preview = launch({ home, isPreview: true });
  launch({ home, isPreview: true });
  await app.waitForLog('MARKER|BOOT');
  // `m` lets `$` match at the end of each line. Until the first match the result is null, which
  // fails the assertion and makes `poll` ask again.
  await expect.poll(() => preview.log().match(/#\d+ .*MARKER.BOOT$/gm), LIMIT).toHaveLength(2);
});

it('replaces a lost page with a usable one', async () => {
  const app = launch();
  const page = await app.page();
  // The navigation fails together with the page it crashes, so its rejection is expected. The log
  // line is what tells of the loss.
  await page.goto('chrome://crash').catch(() => {});
  await app.waitForLog('RENDER-GONE');
  const next = await app.page();
  await next.waitForSelector('#root > *');
  expect(await next.evaluate(() => ruredazidar.windowIsMaximized())).toBe(false);
});

it('runs no script that markup brings into the page', async () => {
  const page = await launch().page();
  await page.waitForSelector('#root > *');
  const hasRun = await page.evaluate(async () => {
    const picture = '<img src="missing.png" onerror="document.title = 1">';
    document.body.insertAdjacentHTML('beforeend', picture);
    const [added] = document.body.querySelectorAll('img[onerror]');
    // Nothing is awaited between the insertion and this listener, so the error event cannot pass
    // unheard. A handler from the markup would be registered earlier and run first, so the title
    // is settled once the promise resolves.
    await new Promise((resolve) => added?.addEventListener('error', resolve));
    return document.title === '1';
  });
  expect(hasRun).toBe(false);
});

it('ends with the reason where no window can open', async () => {
  const app = launch({ env: { DISPLAY: ':4711' }, errors: 'ignore' });
  expect(await app.ended).toBe(1);
});
