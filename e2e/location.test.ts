import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';
import { MAP_TILES_URL } from './build';

const FAMILY = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };
const PLACES = {
  mama: { latitude: 55.7512, longitude: 37.6184, accuracy: 12 },
  papa: { latitude: 55.7601, longitude: 37.6402, accuracy: 30 },
  anna: { latitude: 55.9, longitude: 37.4, accuracy: 3000 },
};
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkaGCoBwACGQEAsjMUYQAAAABJRU5ErkJggg==',
  'base64',
);

let server: Awaited<ReturnType<typeof startServer>>;
/** How many pictures each has asked the map service for. */
const asked = new Map<Page, number>();

beforeAll(async () => {
  const people = Object.entries(FAMILY);
  server = await startServer([...Object.keys(FAMILY), 'boris'], 'secret', { isFrugal: true });
  for (const [user] of people) {
    const others = people.filter(([other]) => other !== user);
    await server.addContacts(
      user,
      others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name })),
    );
  }
  const mama = { jid: `mama@${server.domain}`, name: 'Мама', subscription: 'none' };
  await server.addContacts('boris', [mama]);
});
afterAll(endAll);

it('shows a family where everybody is, and a map service only what they agree to', {
  timeout: 400_000,
}, async () => {
  const [mama, papa, anna, boris] = await Promise.all([
    startAt('mama', PLACES.mama),
    startAt('papa', PLACES.papa),
    startAt('anna', PLACES.anna),
    startAt('boris', PLACES.papa),
  ]);

  // One follows the other home.
  await openLink(mama, 'Папа');
  await papa.getByRole('dialog').getByRole('button', { name: 'Да' }).click();
  await press(mama, 'Включить мой GPS');
  await press(papa, 'Включить мой GPS');
  await pin(mama, 'Папа').waitFor();
  await pin(papa, 'Мама').waitFor();
  await expect.poll(() => mama.locator('.geo-distance').textContent(), LIMIT).toContain('1.7 км');
  await papa.context().setGeolocation({ latitude: 55.7521, longitude: 37.6184, accuracy: 10 });
  await expect.poll(() => mama.locator('.geo-distance').textContent(), LIMIT).toContain('100 м');
  expect([...asked.values()]).toEqual([0, 0, 0, 0]);
  await press(papa, 'Выключить мой GPS');
  await mama.locator('.geo-row', { hasText: 'Папа' }).getByText('выкл').waitFor();
  await press(mama, 'Выключить мой GPS');
  for (const page of [mama, papa]) await page.keyboard.press('Escape');

  // Everybody is there all the time, for whoever is meant to see it.
  for (const page of [mama, anna]) {
    await openMap(page);
    await press(page, 'Показывать моё место своим');
  }
  await pin(mama, 'Анна').waitFor();
  await pin(anna, 'Мама').waitFor();
  await openMap(papa);
  await pin(papa, 'Анна').waitFor();
  await papa.getByText('С этого устройства ваше место никому не видно').waitFor();
  await press(mama, 'Показать подложку');
  await expect.poll(() => asked.get(mama), LIMIT).toBeGreaterThan(8);
  expect(asked.get(papa)).toBe(0);
  await mama.keyboard.press('Escape');

  // Somebody has written once, and was never answered.
  await chat(boris, 'Мама').click();
  await boris.getByRole('textbox', { name: 'Сообщение' }).fill('Здравствуйте!');
  await boris.keyboard.press('Enter');
  await mama.getByRole('button', { name: /^Чаты/ }).click();
  await chat(mama, 'boris').waitFor();
  await openLink(boris, 'Мама');
  await press(boris, 'Включить мой GPS');
  await pin(boris, 'Вы').waitFor();
  await mama.waitForTimeout(8_000);
  expect(await mama.getByText('предлагает связь GPS').count()).toBe(0);
  await boris.keyboard.press('Escape');
  await openMap(boris);
  expect(await boris.locator('.geo-pin').count()).toBe(0);
});

async function startAt(user: string, place: { latitude: number; longitude: number }) {
  const page = await launch({ flags: server.chromiumFlags }).page();
  const context = page.context();
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation(place);
  asked.set(page, 0);
  await page.route(`${MAP_TILES_URL}/**`, (route) => {
    asked.set(page, (asked.get(page) ?? 0) + 1);
    return route.fulfill({ contentType: 'image/png', body: PIXEL });
  });
  await logInAsNew(page, `${user}@${server.domain}`, 'secret');
  return page;
}

const pin = (page: Page, name: string) => page.locator('.geo-pin', { hasText: name });
const chat = (page: Page, name: string) =>
  page
    .locator('.chat-list')
    .getByRole('button', { name: new RegExp(`^${name}`) })
    .first();

async function press(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name }).click();
}

async function openLink(page: Page, name: string): Promise<void> {
  await chat(page, name).click();
  await page.locator('.chat-header').getByRole('button', { name: 'Ещё' }).click();
  await page.getByRole('menuitem', { name: 'Связь GPS' }).click();
}

async function openMap(page: Page): Promise<void> {
  await page.keyboard.press('Control+k');
  await press(page, 'Карта');
}
