import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama']);
});
afterEach(endAll);

it('makes keys when the user says so, and has them again after a restart', async () => {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  await logInAsNew(page, 'mama', 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');
  expect(await app.quit()).toBe(0);

  const again = launch({ home: app.home, flags: server.chromiumFlags });
  const readyDevices = () => again.log().match(/OMEMO_READY \{"deviceId":\d+\}/g) ?? [];
  await expect.poll(readyDevices, LIMIT).toHaveLength(2);
  expect(new Set(readyDevices()).size).toBe(1);
});
