/*
 * Tests the radar, which tells from two addresses whether the network is open, limited to a white
 * list or gone. Local servers play the home address, the one abroad and the receiver of reports,
 * and stopping them one after another brings about each verdict. A second start on the same home
 * then shows what was remembered.
 */
import { readFileSync } from 'node:fs';
import { afterEach, expect, it } from 'vitest';
import { startFileServer } from '../server/file-server.mjs';
import { endAll, LIMIT, launch, logInAsNew, makeHome, startServer } from './app';
import { buildApp } from './build';

afterEach(endAll);

it('watches the network while it is switched on, and tells only whom the build names', async () => {
  const { certificate, chromiumFlags: flags } = await startServer(['mama']);
  const identity = { cert: readFileSync(certificate.cert), key: readFileSync(certificate.key) };
  const serve = () => startFileServer({ '/': { text: '' }, '/report': { text: '' } }, identity);
  const [home, abroad, receiver] = await Promise.all([serve(), serve(), serve()]);
  const build = makeHome();
  const addressOf = ({ port }: { port: number }) => `https://some.household.test:${port}/`;
  // The addresses are built into the application, so the servers must already have their ports.
  buildApp(build, {
    VITE_RADAR_TARGETS: `A home=${addressOf(home)},C abroad=${addressOf(abroad)}`,
    VITE_UPDATE_HOST: `updates.household.test:${receiver.port}`,
  });

  /** The application with its settings open. */
  async function start(earlier?: string) {
    const app = launch({ build, flags, home: earlier });
    const page = await app.page();
    page.setDefaultTimeout(LIMIT.timeout);
    // A home from an earlier start is already logged in.
    if (!earlier) await logInAsNew(page, 'mama', 'secret');
    await page.getByRole('button', { name: /, паспорт$/ }).click();
    await page.getByRole('button', { name: 'Параметры' }).click();
    await page.getByRole('button', { name: 'Общие' }).click();
    const measure = async (verdict: string) => {
      await page.getByRole('button', { name: 'Замерить' }).click();
      await page.getByText(verdict).waitFor();
    };
    return { app, page, measure, toggle: page.getByRole('switch', { name: /^Радар/ }) };
  }

  const first = await start();
  await first.app.waitForLog('[radar] BS_OFF reason=first sent queue=0');
  // The page leaves it to the host.
  expect(home.asked()).toEqual(['/']);
  // Home still answers and abroad doesn't, which reads as a white list; with both stopped below,
  // it reads as no network.
  await abroad.stop();
  await first.measure('Белый список активен');
  await first.toggle.click();
  await home.stop();
  await first.measure('Нет сети / сигнала');
  expect(receiver.asked()).toEqual(['/report', '/report', '/report']);
  await receiver.stop();
  const report = await first.page.evaluate(() => ruredazidar.radarGetStatus());
  expect(report.lastReport).toContain('кто: mama@household.test (ПК ');
  expect(await first.app.quit()).toBe(0);

  const next = await start(first.app.home);
  await next.app.waitForLog('[radar] init enabled=false account=mama@household.test');
  expect(await next.toggle.getAttribute('aria-checked')).toBe('false');
  // Nobody has measured since this start, so the verdict shown comes from the run before.
  await next.page.getByText('Нет сети / сигнала').waitFor();
});
