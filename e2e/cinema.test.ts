import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { startFileServer } from '../server/file-server.mjs';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, startServer } from './app';
import { awkwardParts, closePhones, openOnPhone } from './phones';

/** Two and a half minutes. */
const FILM = new URL('./fixtures/cinema.webm', import.meta.url);

afterEach(async () => {
  await closePhones();
  await endAll();
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

it('lets a family watch a film together, whoever has to wait, comes late or goes', {
  timeout: 240_000,
}, async () => {
  const people = { mama: 'Мама', papa: 'Папа', olya: 'Оля' };
  const server = await startServer(Object.keys(people), 'secret', { turn: true });
  const flags = server.chromiumFlags;
  const [mama, papa, olya] = await Promise.all([
    launch({ flags }).page(),
    launch({ flags }).page(),
    openOnPhone({ flags }),
  ]);
  const pages = { mama, papa, olya };
  for (const [user, page] of Object.entries(pages)) {
    page.setDefaultTimeout(LIMIT.timeout);
    const others = Object.entries(people).filter(([other]) => other !== user);
    await server.addContacts(
      user,
      others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name })),
    );
    await logInAsNew(page, user, 'secret');
  }

  await mama.getByRole('navigation').getByRole('button', { name: 'Dezad' }).click();
  await button(mama, 'Создать каюту').click();
  for (const name of ['Папа', 'Оля']) await mama.getByRole('checkbox', { name }).check();
  await mama.keyboard.press('Enter');
  await mama.locator('.cabin-row').filter({ hasText: 'вы здесь' }).click();
  const enter = async (page: Page) => {
    await button(page, /Приглашение в каюту «Гостиная»/).click();
    await page.getByRole('heading', { name: 'Гостиная' }).waitFor();
    await doAsAsked(page);
  };
  await enter(papa);
  await doAsAsked(mama);
  for (const page of [mama, papa]) {
    await page.locator('.cabin-header').filter({ hasText: '2 / 10' }).waitFor();
  }

  await button(mama, /^Экран$/).click();
  await button(mama, 'Совместный просмотр').click();
  const choice = mama.waitForEvent('filechooser');
  await button(mama, 'Свой файл').click();
  const more = await slowDown(papa);
  await (await choice).setFiles({
    name: 'Лето.webm',
    mimeType: 'video/webm',
    buffer: readFileSync(FILM),
  });
  await mama.getByText('Ждём всех').waitFor();
  const stoodAt = await placeOf(mama);
  await mama.waitForTimeout(5000);
  expect(await placeOf(mama)).toBe(stoodAt);
  await more();
  await expectTogether([mama, papa]);

  await olya.locator('.boot-cover').waitFor({ state: 'detached' });
  await enter(olya);
  await expectTogether([mama, papa, olya]);
  expect(await awkwardParts(olya)).toEqual([]);

  // Whoever leaves the film, by mistake or for somebody's screen, gets back.
  await olya.locator('.theatre').tap({ position: { x: 100, y: 100 } });
  await button(olya, 'Закрыть просмотр').tap();
  await button(olya, /^К списку/).tap();
  await olya.locator('.cabin-row').filter({ hasText: 'вы здесь' }).tap();
  await button(olya, 'В каюте фильм «Лето» · Смотреть').tap();
  await button(olya, 'Закрыть фильм').tap();
  await olya.getByRole('dialog').getByRole('button', { name: 'Отмена' }).tap();
  await button(papa, /^Экран$/).click();
  await button(papa, /^Демонстрация$/).click();
  await button(papa, 'Бюджет семьи – Таблицы').dblclick();
  await button(olya, 'Папа показывает экран · Смотреть').tap();
  await olya.getByText('Экран · Папа').waitFor();
  await button(papa, 'Остановить').first().click();
  await expectTogether([mama, papa, olya]);

  // The small window goes along to the chats, and leads back.
  await papa.locator('.theatre').hover();
  await button(papa, 'В окне').click();
  await papa.getByText('Фильм идёт в отдельном окошке').waitFor();
  await papa.getByRole('navigation').getByRole('button', { name: /^Чаты/ }).click();
  await papa.locator('.theatre').waitFor({ state: 'detached' });
  await papa.evaluate(() => document.exitPictureInPicture());
  await expectTogether([mama, papa, olya]);

  // The film goes by the clock of whoever has opened it, and on without her.
  await button(mama, /паспорт$/).click();
  await mama.getByRole('button', { name: 'Выйти', exact: true }).click();
  await mama.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await mama.locator('input[type=password]').waitFor();
  await papa.locator('.cabin-header').filter({ hasText: '2 / 10' }).waitFor();
  await expectTogether([papa, olya]);

  await papa.getByRole('slider', { name: 'Перемотка фильма' }).fill('140000');
  await expectTogether([papa, olya], 130);
  for (const page of [papa, olya]) await button(page, 'Сначала').waitFor();
  await button(olya, 'Другой фильм').tap();
  await olya.getByText('Что посмотрим?').waitFor();
  await button(olya, 'Закрыть просмотр').tap();
  await button(papa, 'Закрыть фильм').click();
  await olya.locator('.theatre').waitFor({ state: 'detached' });
});

it('plays a link straight from its server, and no page that only shows one', async () => {
  const server = await startServer(['mama']);
  const { cert, key } = server.certificate;
  const identity = { cert: readFileSync(cert), key: readFileSync(key) };
  const film = { base64: readFileSync(FILM, 'base64') };
  const answers = {
    '/page': { text: 'Film' },
    '/fixed': film,
    '/film': { ...film, hasRanges: true },
  };
  const films = await startFileServer(answers, identity);
  onTestFinished(() => films.stop());
  const mama = await launch({ flags: server.chromiumFlags }).page();
  mama.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(mama, 'mama', 'secret');
  await mama.getByRole('navigation').getByRole('button', { name: 'Dezad' }).click();
  await button(mama, 'Создать каюту').click();
  await mama.keyboard.press('Enter');
  await mama.locator('.cabin-row').filter({ hasText: 'вы здесь' }).click();
  await button(mama, /^Экран$/).click();
  await button(mama, 'Совместный просмотр').click();
  const link = mama.getByRole('textbox', { name: 'Ссылка на свой фильм' });
  await link.fill(`${films.url}/page`);
  await link.press('Enter');
  await mama.getByText('Нужна ссылка на сам файл').waitFor();
  // Nobody could jump in it, nor come late.
  await link.fill(`${films.url}/fixed`);
  await link.press('Enter');
  await mama.getByText('не даёт перематывать').waitFor();
  await link.fill(`${films.url}/film`);
  await link.press('Enter');
  await expect.poll(() => placeOf(mama), LIMIT).toBeGreaterThan(1);
});

/** All see the same moment, behind this one. */
async function expectTogether(pages: Page[], afterS = 0): Promise<void> {
  const look = async () => {
    const places = await Promise.all(pages.map(placeOf));
    const isOn = places.every((place) => place !== null && place > afterS);
    await pages[0]?.waitForTimeout(300);
    const starts = await Promise.all(pages.map(startOf));
    return isOn && Math.max(...starts) - Math.min(...starts) < 250;
  };
  await expect.poll(look, LIMIT).toBe(true);
}

/** In seconds; null while nothing runs. */
function placeOf(page: Page): Promise<number | null> {
  return page.evaluate(() => {
    const film = document.querySelector<HTMLVideoElement>('.theatre video');
    return film?.currentTime ?? null;
  });
}

/** When the film would have begun, as it runs now. */
function startOf(page: Page): Promise<number> {
  return page.evaluate(() => {
    const film = document.querySelector<HTMLVideoElement>('.theatre video');
    return film && !film.paused ? Date.now() - film.currentTime * 1000 : Math.random() * 1e9;
  });
}

/** The next film gives out after some seconds there, until the answer is called. */
async function slowDown(page: Page): Promise<() => Promise<void>> {
  await page.evaluate(() => {
    const { set } = Object.getOwnPropertyDescriptor(HTMLMediaElement.prototype, 'src') ?? {};
    Object.defineProperty(HTMLMediaElement.prototype, 'src', {
      configurable: true,
      async set(this: HTMLMediaElement, src: string) {
        Reflect.deleteProperty(HTMLMediaElement.prototype, 'src');
        Object.defineProperty(HTMLMediaElement.prototype, 'src', { configurable: true, set });
        const film = await (await fetch(src)).arrayBuffer();
        const line = new MediaSource();
        line.addEventListener('sourceopen', () => {
          const buffer = line.addSourceBuffer('video/webm; codecs="vp9,opus"');
          buffer.appendBuffer(film.slice(0, 6000));
          window.addEventListener('more', () => buffer.appendBuffer(film.slice(6000)));
        });
        set?.call(this, URL.createObjectURL(line));
      },
    });
  });
  return () => page.evaluate(() => void window.dispatchEvent(new Event('more')));
}
