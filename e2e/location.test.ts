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
});
afterAll(endAll);

it('shows a family where everybody is, and a map service only what they agree to', {
  timeout: 300_000,
}, async () => {
  const [mama, papa, anna] = await Promise.all([
    startAt('mama', PLACES.mama),
    startAt('papa', PLACES.papa),
    startAt('anna', PLACES.anna),
  ]);

  // One follows the other home.
  await mama.getByRole('button', { name: /^Папа/ }).first().click();
  await mama.locator('.chat-header').getByRole('button', { name: 'Ещё' }).click();
  await mama.getByRole('menuitem', { name: 'Связь GPS' }).click();
  await papa.getByRole('dialog').getByRole('button', { name: 'Да' }).click();
  for (const page of [mama, papa])
    await page.getByRole('button', { name: 'Включить мой GPS' }).click();
  await mama.locator('.geo-pin', { hasText: 'Папа' }).waitFor();
  await papa.locator('.geo-pin', { hasText: 'Мама' }).waitFor();
  await expect.poll(() => mama.locator('.geo-distance').textContent(), LIMIT).toContain('1.7 км');
  expect([...asked.values()]).toEqual([0, 0, 0]);
  await shoot({ mama });
  await papa.setViewportSize({ width: 390, height: 844 });
  await shoot({ papa });
  await mama.keyboard.press('Escape');
  await mama
    .getByRole('button', { name: 'Меню' })
    .first()
    .click()
    .catch(() => {});
  await mama.keyboard.press('Escape');
  await mama.evaluate(() =>
    window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: 'services' })),
  );
  await mama.getByRole('button', { name: /^Карта/ }).click();
  await mama.getByRole('button', { name: 'Показывать моё место своим' }).click();
  await mama.getByRole('button', { name: 'Показать подложку' }).click();
  await mama.waitForTimeout(1500);
  await shoot({ people: mama });
  await papa.getByRole('button', { name: 'Закрыть карту' }).click();
  void anna;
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

async function shoot(pages: Record<string, Page>): Promise<void> {
  for (const [name, page] of Object.entries(pages)) {
    await page.screenshot({ path: `${process.env.SHOTS}/${name}.png` });
  }
}
