import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

afterEach(endAll);

it('answers a question by keyboard alone, and leads to the place', async () => {
  const server = await startServer(['mama']);
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, 'mama', 'secret');
  await page.getByRole('button', { name: 'ОРВ – помощник, вид и звук' }).first().press('Enter');
  await page.getByLabel('Вопрос ОРВ').fill('где мои заметки');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Открыть: Zerorev' }).press('Enter');
  await page.getByRole('heading', { name: 'Zerorev' }).waitFor();
  expect(await page.getByRole('dialog').count()).toBe(0);
});
