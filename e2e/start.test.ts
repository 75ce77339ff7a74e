import { afterEach, expect, it } from 'vitest';
import { endAll, launch } from './app';

afterEach(endAll);

it('shows the first screen and answers one request', async () => {
  const app = launch();
  const page = await app.page();
  await page.waitForSelector('#root > *');
  expect(await page.evaluate(() => (globalThis as any).ruredazidar.logPath())).toContain('ruredazidar-');
  console.log(app.log());
  console.log(await app.quit(), app.log().slice(-900));
});
