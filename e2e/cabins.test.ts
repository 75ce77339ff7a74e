import type { Locator, Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, startServer } from './app';
import { awkwardParts, closePhones, goBack, hold, openOnPhone } from './phones';

afterEach(async () => {
  await closePhones();
  await endAll();
});

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });
const cabin = (page: Page) => page.locator('.cabin-row').filter({ hasText: 'Гостиная' });

it('brings two people into a cabin that one of them has made, by mouse and by touch', {
  timeout: 240_000,
}, async () => {
  const server = await startServer(['mama', 'papa'], 'secret', { turn: true });
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: `mama@${server.domain}`, name: 'Мама' }]);
  const flags = server.chromiumFlags;
  const [mama, papa] = await Promise.all([launch({ flags }).page(), openOnPhone({ flags })]);
  for (const page of [mama, papa]) page.setDefaultTimeout(LIMIT.timeout);
  await Promise.all([logInAsNew(mama, 'mama', 'secret'), logInAsNew(papa, 'papa', 'secret')]);
  await papa.locator('.boot-cover').waitFor({ state: 'detached' });

  await mama.getByRole('navigation').getByRole('button', { name: 'Dezad' }).click();
  await button(mama, 'Создать каюту').click();
  await mama.getByRole('checkbox', { name: 'Папа' }).check();
  await mama.keyboard.press('Enter');
  await expectText(cabin(mama), 'вы здесь');
  await cabin(mama).click();

  await button(papa, /Приглашение в каюту «Гостиная»/).tap();
  await papa.getByRole('heading', { name: 'Гостиная' }).waitFor();
  for (const page of [mama, papa]) await doAsAsked(page);
  for (const page of [mama, papa]) await expectText(page.locator('.cabin-header'), '2 / 10');
  await button(mama, /^Папа.*громкость/).waitFor();
  expect(await awkwardParts(papa)).toEqual([]);

  for (const page of [mama, papa]) {
    await button(page, 'Карта каюты').click();
    await page.getByRole('region', { name: 'Кто где' }).getByText('Место скрыто').first().waitFor();
    expect(page === papa ? await awkwardParts(page) : []).toEqual([]);
    await button(page, 'Закрыть карту').click();
  }

  await button(mama, /^Камера$/).click();
  await papa.waitForFunction(seesOthers, 1);
  await button(papa, /^Камера$/).tap();
  await mama.waitForFunction(seesOthers, 1);
  expect(await awkwardParts(papa)).toEqual([]);
  await button(mama, /^Камера$/).click();

  await button(mama, 'Tunora').click();
  await button(mama, 'Включить Tunora').click();
  const choice = mama.waitForEvent('filechooser');
  await button(mama, 'Играть').click();
  await (await choice).setFiles({
    name: 'Соседи - Утро.wav',
    mimeType: 'audio/wav',
    buffer: makeHum(),
  });
  await button(papa, /^Tunora.*Утро/).tap();
  const player = papa.getByRole('region', { name: 'Панель Tunora' });
  await player.getByText(/^в такт/).waitFor();
  await button(papa, 'Пауза').tap();
  await button(mama, 'Играть').waitFor();
  expect(await awkwardParts(papa)).toEqual([]);
  for (const page of [mama, papa]) await button(page, 'Закрыть Tunora').click();

  await button(papa, /^Мама.*громкость/).tap();
  const menu = papa.getByRole('menu');
  await menu.waitFor();
  expect(await awkwardParts(papa)).toEqual([]);
  await goBack(papa);
  await menu.waitFor({ state: 'hidden' });
  await goBack(papa);
  await expectText(cabin(papa), 'вы здесь');
  expect(await awkwardParts(papa)).toEqual([]);
  await hold(cabin(papa));
  await papa.getByRole('menuitem', { name: 'Открыть' }).tap();
  await button(papa, 'Выйти из каюты').last().tap();
  await expectText(cabin(papa), 'Мама');
  await expectText(mama.locator('.cabin-header'), '1 / 10');

  await button(mama, 'Подробнее о каюте').click();
  await button(mama, 'Удалить каюту').click();
  await mama.getByRole('dialog').getByRole('button', { name: 'Удалить' }).click();
  for (const page of [mama, papa]) await page.getByText('Создайте первую').waitFor();
});

it('takes a third person into a call of two, which goes on in a cabin', {
  timeout: 240_000,
}, async () => {
  const people = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };
  const server = await startServer(Object.keys(people), 'secret', { turn: true });
  const pages = await Promise.all(
    Object.keys(people).map(async (user) => {
      const others = Object.entries(people).filter(([other]) => other !== user);
      await server.addContacts(
        user,
        others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name })),
      );
      const page = await launch({ flags: server.chromiumFlags }).page();
      page.setDefaultTimeout(LIMIT.timeout);
      await logInAsNew(page, user, 'secret');
      return page;
    }),
  );
  const [mama, papa, anna] = pages as [Page, Page, Page];
  const talk = async (caller: Page, name: string, other: Page) => {
    await caller.locator('.chat-row', { hasText: name }).click();
    await button(caller, 'Позвонить').click();
    await button(other, 'Ответить').click();
    const card = caller.locator('.call-card');
    await card.getByRole('button', { name: 'Добавить участника' }).click();
    await card.getByRole('button', { name: 'Анна' }).click();
    await card.getByRole('button', { name: 'Продолжить в каюте' }).click();
    await other.getByRole('dialog').getByText('Разговор продолжается в каюте').waitFor();
    await other.getByRole('dialog').getByRole('button', { name: 'Войти' }).click();
    await button(anna, /Приглашение в каюту «Разговор»/).click();
    for (const page of pages) await doAsAsked(page);
    for (const page of pages) await expectText(page.locator('.cabin-header'), '3 / 10');
  };

  await talk(mama, 'Папа', papa);
  for (const page of pages) await button(page, /^Камера$/).click();
  for (const page of pages) await page.waitForFunction(seesOthers, 2);
  for (const page of pages) await button(page, 'Выйти из каюты').last().click();
  await papa.getByRole('navigation').getByRole('button', { name: /^Чаты/ }).click();
  await talk(papa, 'Мама', mama);
  // The same people have one such cabin, however often they talk and whoever of them has called.
  await button(papa, /^К списку/).click();
  expect(await papa.locator('.cabin-row').count()).toBe(1);
});

/** So many others are really seen on the page. */
function seesOthers(count: number): boolean {
  const pictures = document.querySelectorAll<HTMLVideoElement>('button .cabin-picture');
  return [...pictures].filter(({ videoWidth }) => videoWidth > 0).length === count;
}

async function expectText(place: Locator, text: string): Promise<void> {
  await place.filter({ hasText: text }).waitFor();
}

/** A minute of a low tone, as a sound file. */
function makeHum(): Buffer {
  const [rate, seconds] = [8000, 60];
  const samples = Buffer.from(
    Array.from({ length: rate * seconds }, (_, at) => 128 + 40 * Math.sin((at * Math.PI) / 20)),
  );
  const head = Buffer.alloc(44);
  head.write('RIFF');
  head.writeUInt32LE(36 + samples.length, 4);
  head.write('WAVEfmt ', 8);
  head.writeUInt32LE(16, 16);
  head.writeUInt16LE(1, 20);
  head.writeUInt16LE(1, 22);
  head.writeUInt32LE(rate, 24);
  head.writeUInt32LE(rate, 28);
  head.writeUInt16LE(1, 32);
  head.writeUInt16LE(8, 34);
  head.write('data', 36);
  head.writeUInt32LE(samples.length, 40);
  return Buffer.concat([head, samples]);
}
