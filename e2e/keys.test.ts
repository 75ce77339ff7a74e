import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const SLOWLY = { timeout: LIMIT.timeout };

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
  await expect.poll(() => readyDevices(again), LIMIT).toHaveLength(2);
  expect(new Set(readyDevices(again)).size).toBe(1);
});

it('lets somebody who is in the wrong account leave without making keys', async () => {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  await logInAsNew(page, 'mama', 'secret', 'Выйти из аккаунта');
  await page.locator('input[type=password]').waitFor(SLOWLY);
  expect(app.log()).not.toContain('OMEMO_READY');
  expect(readdirSync(app.home, { recursive: true }).join()).not.toContain('omemo/');
});

it('tells that the keys can not be read, and goes on without them when the user says so', async () => {
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, name: 'Папа' }]);
  const first = launch({ flags: server.chromiumFlags });
  await logInAsNew(await first.page(), 'mama', 'secret');
  await first.waitForLog('MARKER|OMEMO_READY');
  expect(await first.quit()).toBe(0);
  const folder = join(first.home, 'Documents', 'RuredazIdar', 'omemo');
  const [name = ''] = readdirSync(folder);
  const file = join(folder, name);
  const damaged = readFileSync(file).subarray(0, 500);
  writeFileSync(file, damaged);

  // The page has kept a whole copy.
  const healed = launch({ home: first.home, flags: server.chromiumFlags });
  await expect.poll(() => readyDevices(healed), LIMIT).toHaveLength(2);
  expect(new Set(readyDevices(healed)).size).toBe(1);
  expect(await healed.quit()).toBe(0);

  writeFileSync(file, damaged);
  rmSync(join(first.data, 'Chromium', 'Default', 'IndexedDB'), { recursive: true });
  const again = launch({ home: first.home, flags: server.chromiumFlags });
  const page = await again.page();
  await page.getByRole('button', { name: 'Подождать' }).click(SLOWLY);
  await page.locator('.chat-row', { hasText: 'Папа' }).click(SLOWLY);
  const notice = page.getByText('Не удалось открыть ключи шифрования');
  await notice.waitFor(SLOWLY);
  await page.getByRole('button', { name: 'Нужно ваше действие' }).waitFor(SLOWLY);
  await page.getByRole('button', { name: 'Что делать' }).click(SLOWLY);
  await page.getByRole('button', { name: 'Это новый аппарат' }).click(SLOWLY);
  await expect.poll(() => readyDevices(again), LIMIT).toHaveLength(3);
  expect(new Set(readyDevices(again)).size).toBe(2);
  await notice.waitFor({ state: 'detached', ...SLOWLY });
  const [aside = ''] = readdirSync(folder).filter((other) => other.includes('.aside-'));
  expect(readFileSync(join(folder, aside))).toEqual(damaged);
});

function readyDevices({ log }: { log(): string }): string[] {
  return log().match(/OMEMO_READY \{"deviceId":\d+\}/g) ?? [];
}
