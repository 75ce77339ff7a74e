/*
 * Drives the whole application against a new server for each test. One test checks that the
 * password shows up in neither the log nor the profile, the other that logging out drops the
 * account but keeps the chosen look. Both act through the page and expect the program to quit with
 * code 0 before they judge what stayed behind.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const PASSWORD = 'Tr0ub4dor-household';

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama'], PASSWORD);
});
afterEach(endAll);

it('logs in through the first screen and keeps the password out of log and profile', async () => {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  const [user, password] = [page.locator('input').first(), page.locator('input[type=password]')];
  await user.fill('mama');
  await password.fill(PASSWORD);
  await password.press('Enter');
  // Only a login that has worked is remembered.
  await app.waitForLog('account saved user=mama');
  expect(await app.quit()).toBe(0);

  // A SASL PLAIN login sends user and password as one base64 text with NUL bytes between, so a
  // logged login would show this form and a search for the bare password would miss it.
  const sent = Buffer.from(`\0mama\0${PASSWORD}`).toString('base64');
  for (const secret of [PASSWORD, sent]) {
    expect(app.log()).not.toContain(secret);
    expect(app.profile()).not.toContain(secret);
  }
});

it('leaves the account for good, and keeps a chosen look', async () => {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await logInAsNew(page, 'mama', PASSWORD);
  await page.getByRole('button', { name: /паспорт$/ }).click(LIMIT);
  await button('Параметры').click();
  await button('Облик').click();
  await button('Магия').click();
  await page.keyboard.press('Escape');
  await button('Выйти').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await page.locator('input[type=password]').waitFor(LIMIT);
  expect(await app.quit()).toBe(0);

  // The same home makes this a second start of the same profile: the look is applied from it,
  // while the password field shows that nobody is logged in.
  const again = await launch({ home: app.home, flags: server.chromiumFlags }).page();
  await again.locator('html[data-look=magic]').waitFor(LIMIT);
  await again.locator('input[type=password]').waitFor(LIMIT);
});
