/*
 * Writes three notes, quits the program right after a change and starts it again from the same
 * home to see whether the change was kept. What counts is the short time between typing and
 * writing to disk, so nothing may wait between the last `fill` and `quit`.
 */
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

afterEach(endAll);

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

async function write(page: Page, title: string, body: string): Promise<void> {
  await press(page, 'Новая');
  await page.getByLabel('Название').fill(title);
  await page.getByLabel('Текст').fill(body);
}

it('keeps linked notes, whatever ends the program', async () => {
  const server = await startServer(['mama']);
  const flags = server.chromiumFlags;
  let app = launch({ flags });
  let page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, 'mama', 'secret');
  await press(page, 'Zerorev');
  await write(page, 'Пирог', 'Вишня из [[Рынок]]');
  await write(page, 'Рынок', 'По субботам. Потом [[пирог]].');
  await write(page, 'Дача', 'Ключ у соседки');
  await page.getByLabel('Текст').fill('Ключ у соседки, калитка сзади');
  // Within the moment that a change waits to be written.
  await app.quit();
  app = launch({ flags, home: app.home });
  page = await app.page();
  await press(page, 'Zerorev');
  await page.getByRole('button', { name: 'Дача' }).click();
  // Only the second version of the text has this word, so finding the first version fails. Polling
  // allows for a field that fills a moment after the click.
  await expect.poll(() => page.getByLabel('Текст').inputValue(), LIMIT).toContain('калитка');
});
