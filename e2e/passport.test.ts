/*
 * Binds mama's passport to a relay that runs inside the test, then follows the token through a
 * restart and a logout. The token may appear neither in localStorage nor in the profile's files,
 * yet the second start must still be able to use it. The relay lives through both starts and
 * records the paths it was asked for.
 */
import { afterEach, expect, it } from 'vitest';
import { startRelay } from '../server/relay.mjs';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

afterEach(endAll);

const CODE = `bind_${'0a'.repeat(12)}`;
const TOKEN = 'relay-token-of-mama';

it('keeps the relay’s token where the password is, and forgets it at the logout', async () => {
  const server = await startServer(['mama']);
  const relay = await startRelay();
  relay.confirm(CODE, TOKEN, { id: 7, username: 'mama_home' });
  relay.report(TOKEN, {
    services: { vpn: { title: 'VPN', stats: [{ label: 'Дней', value: 90 }] } },
  });
  const flags = server.chromiumFlags;
  let app = launch({ flags });
  let page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  // Puts the page in the state after a binding was begun. The relay has confirmed the same code
  // already, so the application only has to ask for the result.
  await page.evaluate((code) => {
    localStorage.setItem('orvanta.passport.telegramPending', code);
  }, CODE);
  await logInAsNew(page, 'mama', 'secret');
  await page.getByRole('button', { name: /паспорт$/ }).click();
  await page.getByRole('button', { name: 'Параметры' }).click();
  await page.getByRole('button', { name: 'Расширенные' }).click();
  await page.getByLabel(/^Сервер привязки/).fill(relay.url);
  // The address is typed but the settings are still open, and until they are closed the relay must
  // not have been asked anything.
  expect(relay.asked()).toEqual([]);
  await page.keyboard.press('Escape');
  await page.getByText('Telegram: подтверждён · mama_home').waitFor();
  await page.getByText('Дней').waitFor();
  const stored = await page.evaluate(() => JSON.stringify({ ...localStorage }));
  await app.quit();
  expect(stored + app.profile()).not.toContain(TOKEN);

  app = launch({ flags, home: app.home });
  page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await page.getByRole('button', { name: /паспорт$/ }).click();
  const asked = () => relay.asked().filter((path) => path === '/v1/passport').length;
  // The relay's list runs on over the restart, so two is the total of both starts. The second
  // request comes without a new binding, which shows that the token was kept.
  await expect.poll(asked, LIMIT).toBe(2);
  await page.getByRole('button', { name: 'Выйти' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await page.getByLabel('Пароль').waitFor();
  expect(await page.evaluate(() => JSON.stringify({ ...localStorage }))).not.toContain('mama_home');
  await relay.stop();
});
