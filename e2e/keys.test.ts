import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { startHousehold } from '../server/household.mjs';
import { endAll, LIMIT, launch } from './app';

let server: Awaited<ReturnType<typeof startHousehold>>;
beforeAll(async () => {
  server = await startHousehold();
  await server.addAccount('mama', 'secret');
});
afterEach(endAll);
afterAll(() => server.stop());

it('makes keys when the user says so, and has them again after a restart', async () => {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  await page.locator('input').first().fill('mama');
  await page.locator('input[type=password]').fill('secret');
  await page.locator('input[type=password]').press('Enter');
  const newDevice = page.getByRole('button', { name: 'Это новый аппарат' });
  await newDevice.click({ timeout: LIMIT.timeout });
  await app.waitForLog('MARKER|OMEMO_READY');
  expect(await app.quit()).toBe(0);

  const again = launch({ home: app.home, flags: server.chromiumFlags });
  const readyDevices = () => again.log().match(/OMEMO_READY \{"deviceId":\d+\}/g) ?? [];
  await expect.poll(readyDevices, LIMIT).toHaveLength(2);
  expect(new Set(readyDevices()).size).toBe(1);
});
