import { type Browser, chromium, type Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { endAll, LIMIT, logInAsNew, startServer } from './app';
import { APP_FOLDER } from './build';

const FAMILY = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };

/** Four clients draw at the same time. */
const PATIENTLY = { timeout: 300_000 };

let server: Awaited<ReturnType<typeof startServer>>;
let browser: Browser;
beforeEach(async () => {
  server = await startServer(Object.keys(FAMILY), 'secret', { isFrugal: true });
  const people = Object.entries(FAMILY);
  for (const [user] of people) {
    const others = people.filter(([other]) => other !== user);
    const contacts = others.map(([other, name]) => ({ jid: `${other}@household.test`, name }));
    await server.addContacts(user, contacts);
  }
  browser = await chromium.launch({
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...server.chromiumFlags, '--allow-file-access-from-files'],
  });
});
afterEach(async () => {
  await browser?.close();
  await endAll();
});

it(
  'makes a group, invites the family, chats, leaves, and goes on with it on another device',
  PATIENTLY,
  async () => {
    const [mama, papa, anna] = await Promise.all([logIn('mama'), logIn('papa'), logIn('anna')]);

    await mama.getByRole('button', { name: /^Меню/ }).click();
    await mama.getByRole('menuitem', { name: 'Создать канал или чат' }).click();
    await mama.getByPlaceholder('Название группы').fill('Семья');
    await mama.getByRole('button', { name: 'Создать' }).click();
    await mama.getByRole('button', { name: 'Пригласить' }).click();
    for (const name of ['Папа', 'Анна']) {
      const person = mama.getByRole('dialog').getByRole('button', { name });
      await person.click();
      await person.waitFor({ state: 'hidden' });
    }
    await mama.keyboard.press('Escape');
    for (const page of [papa, anna]) await chatInList(page).click();
    await write(papa, 'Я уже дома');
    await papa.getByText('никому не уходят').waitFor();
    await papa.getByRole('img', { name: /^Ещё не ушло/ }).waitFor();
    for (const page of [papa, anna]) await approveMembers(page);
    await hear(mama, 'Я уже дома');

    await write(mama, 'Кто забирает Мишу?');
    await hear(papa, 'Кто забирает Мишу?');
    await write(papa, 'Я заберу');
    await Promise.all([mama, anna].map((page) => hear(page, 'Я заберу')));

    await anna.getByRole('button', { name: 'Ещё' }).click();
    await anna.getByRole('menuitem', { name: 'Удалить чат (у меня)' }).click();
    await anna.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
    await mama.getByText('2 в группе').waitFor();
    await expect.poll(() => chatInList(anna).count(), LIMIT).toBe(0);

    const papasPhone = await logIn('papa');
    await chatInList(papasPhone).click();
    await papasPhone.getByText('2 в группе').waitFor();
    await approveMembers(papasPhone);
    await write(papasPhone, 'Пишу с телефона');
    await mama.getByRole('log').getByText('ждёт проверки отпечатка').waitFor();
    await mama.getByRole('button', { name: 'Сверить' }).click();
    const waiting = mama.getByRole('listitem').filter({ hasText: 'ждёт проверки' });
    await waiting.getByRole('button', { name: 'Отпечаток совпадает' }).click();
    await mama.getByRole('button', { name: 'Готово' }).click();
    await hear(mama, 'Пишу с телефона');
  },
);

/** A new device, with keys of its own. */
async function logIn(user: string): Promise<Page> {
  const context = await browser.newContext({ reducedMotion: 'reduce' });
  const page = await context.newPage();
  page.setDefaultTimeout(LIMIT.timeout);
  await page.goto(`file://${APP_FOLDER}/dist/index.html`);
  await logInAsNew(page, user, 'secret');
  return page;
}

async function approveMembers(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Посмотреть список' }).click();
  await page.getByRole('button', { name: 'Разрешить этим участникам' }).click();
}

const chatInList = (page: Page) => page.getByRole('button', { name: /Семья/ }).first();

async function write(page: Page, text: string): Promise<void> {
  const field = page.locator('.composer textarea');
  await field.fill(text);
  await field.press('Enter');
}

const hear = (page: Page, text: string) => page.getByRole('log').getByText(text).waitFor();
