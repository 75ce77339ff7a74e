import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, makeHome, startServer } from './app';

const SLOWLY = { timeout: LIMIT.timeout };

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama', 'papa']);
});
afterEach(endAll);

/** A desktop whose notifications stand until the test clicks them or the application takes them back. */
function makeDesktop() {
  const home = makeHome();
  const notes = join(home, 'notes');
  const clicks = join(home, 'clicks');
  mkdirSync(join(home, 'programs'));
  writeFileSync(notes, '');
  const program = join(home, 'programs', 'notify-send');
  const script = `#!/bin/sh
shift 2
trap 'echo "closed $1" >> "${notes}"; exit' INT
echo "$1: $2" >> "${notes}"
until [ -e "${clicks}" ]; do sleep 0.1; [ -e "${notes}" ] || exit; done
rm "${clicks}"
echo default
`;
  writeFileSync(program, script);
  chmodSync(program, 0o755);
  return {
    home,
    env: { PATH: `${join(home, 'programs')}:${process.env.PATH}` },
    click: () => writeFileSync(clicks, ''),
    shown: () => readFileSync(notes, 'utf8').split('\n').slice(0, -1),
  };
}

async function logIn(user: string) {
  const desktop = makeDesktop();
  const app = launch({ ...desktop, flags: server.chromiumFlags });
  const page = await app.page();
  await logInAsNew(page, user, 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');
  return { app, page, desktop };
}

async function write(page: Page, text: string): Promise<void> {
  await page.locator('.composer textarea:focus').waitFor(SLOWLY);
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

it('tells of a message wherever the user is, and leads to it', async () => {
  const [mama, papa] = await Promise.all([logIn('mama'), logIn('papa')]);
  const chat = (page: Page, name: string) => page.locator('.chat-row').filter({ hasText: name });
  await mama.page.getByRole('button', { name: 'Меню: новый разговор' }).click(SLOWLY);
  await mama.page.getByRole('menuitem', { name: 'Поиск контактов' }).click();
  await mama.page.keyboard.type('papa');
  await mama.page.keyboard.press('Enter');
  await papa.page.getByRole('button', { name: 'Принять' }).click(SLOWLY);
  await chat(papa.page, 'mama').click(SLOWLY);
  await chat(mama.page, 'Избранное').click(SLOWLY);

  await write(papa.page, 'Ужин готов');
  await expect.poll(mama.desktop.shown, LIMIT).toEqual(['papa: Ужин готов']);
  await expect.poll(() => mama.page.title(), LIMIT).toBe('(1) Orvanta');
  await chat(mama.page, 'papa').click();
  await expect.poll(mama.desktop.shown, LIMIT).toHaveLength(2);
  expect(mama.desktop.shown()[1]).toBe('closed papa');

  // Playwright makes every page believe that the user looks at it.
  await mama.page.evaluate(() => {
    Object.assign(document, { hasFocus: () => false });
    window.dispatchEvent(new Event('blur'));
  });
  for (const text of ['Остывает', 'Мы начали', 'Мы доели']) await write(papa.page, text);
  await chat(mama.page, 'papa').getByLabel('непрочитанных: 3').waitFor(SLOWLY);
  expect(mama.desktop.shown().slice(2)).toEqual(['papa: Остывает']);
  mama.desktop.click();
  await mama.page.locator('.msg-unread + .msg', { hasText: 'Остывает' }).waitFor(SLOWLY);

  expect(await mama.app.quit()).toBe(0);
  await write(papa.page, 'Спокойной ночи');
  launch({ ...mama.desktop, flags: server.chromiumFlags });
  await expect.poll(mama.desktop.shown, LIMIT).toHaveLength(4);
  expect(mama.desktop.shown()[3]).toBe('papa: Спокойной ночи');
});
