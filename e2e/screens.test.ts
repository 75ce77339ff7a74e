import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, startServer } from './app';
import { awkwardParts, closePhones, openOnPhone } from './phones';

const FAMILY = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };

afterEach(async () => {
  await closePhones();
  await endAll();
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

it('shows a screen with its sound to a computer and a phone', { timeout: 240_000 }, async () => {
  const people = Object.entries(FAMILY);
  const server = await startServer(Object.keys(FAMILY), 'secret', { turn: true });
  for (const [user] of people) {
    const others = people.filter(([other]) => other !== user);
    const contacts = others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name }));
    await server.addContacts(user, contacts);
  }
  const flags = server.chromiumFlags;
  const [mama, papa, anna] = await Promise.all([
    // Only there does a computer hand out what it plays.
    launch({ flags, env: { ORVANTA_SYSTEM: 'win32' } }).page(),
    launch({ flags }).page(),
    openOnPhone({ flags }),
  ]);
  const pages = { mama, papa, anna };
  for (const [user, page] of Object.entries(pages)) {
    page.setDefaultTimeout(LIMIT.timeout);
    await logInAsNew(page, user, 'secret');
  }
  await anna.locator('.boot-cover').waitFor({ state: 'detached' });

  await mama.getByRole('navigation').getByRole('button', { name: 'Dezad' }).click();
  await button(mama, 'Создать каюту').click();
  for (const name of ['Папа', 'Анна']) await mama.getByRole('checkbox', { name }).check();
  await mama.keyboard.press('Enter');
  await mama.locator('.cabin-row').filter({ hasText: 'вы здесь' }).click();
  for (const page of [papa, anna]) await button(page, /Приглашение в каюту/).click();
  for (const page of [mama, papa, anna]) await doAsAsked(page);
  await mama.locator('.cabin-header').filter({ hasText: '3 / 10' }).waitFor();

  await button(mama, /^Экран$/).click();
  await button(mama, /^Демонстрация$/).click();
  await mama.getByText('Кино', { exact: true }).click();
  await button(mama, 'Бюджет семьи – Таблицы').dblclick();
  for (const page of [papa, anna]) {
    await button(page, 'Мама показывает экран · Смотреть').click();
    await expect.poll(() => shownWidth(page), LIMIT).toBeGreaterThan(600);
    // It is there as soon as a sound comes.
    await page.getByRole('slider', { name: 'Громкость показа' }).waitFor();
  }
  await mama.getByText('Смотрят: Анна, Папа').waitFor();
  expect(await awkwardParts(anna)).toEqual([]);

  // It goes along in a window of its own, which leads back.
  await papa.locator('.theatre').hover();
  await button(papa, 'В окне').click();
  await papa.getByRole('navigation').getByRole('button', { name: /^Чаты/ }).click();
  await papa.locator('.theatre').waitFor({ state: 'detached' });
  await papa.evaluate(() => document.exitPictureInPicture());
  await expect.poll(() => shownWidth(papa), LIMIT).toBeGreaterThan(600);

  await mama.getByRole('navigation').getByRole('button', { name: /^Чаты/ }).click();
  await button(mama, 'Остановить показ экрана').click();
  for (const page of [papa, anna]) {
    await page.locator('.theatre').waitFor({ state: 'detached' });
    expect(await button(page, /Смотреть/).count()).toBe(0);
  }
});

/** Of the picture that the page shows. */
function shownWidth(page: Page): Promise<number> {
  return page.evaluate(
    () => document.querySelector<HTMLVideoElement>('.theatre video')?.videoWidth ?? 0,
  );
}
