import { readFileSync } from 'node:fs';
import { afterEach, expect, it } from 'vitest';
import { ensureCertificate } from '../server/certificate.mjs';
import { startFileServer } from '../server/file-server.mjs';
import { endAll, launch, makeHome } from './app';
import { buildApp } from './build';

afterEach(endAll);

it('watches the network while it is switched on, and tells only whom the build names', async () => {
  const build = makeHome();
  const certificate = await ensureCertificate(build, 'localhost');
  const identity = { cert: readFileSync(certificate.cert), key: readFileSync(certificate.key) };
  const serve = () => startFileServer({ '/': { text: '' }, '/report': { text: '' } }, identity);
  const [home, abroad, receiver] = await Promise.all([serve(), serve(), serve()]);
  const addressOf = ({ port }: { port: number }) => `https://localhost:${port}/`;
  buildApp(build, {
    VITE_RADAR_TARGETS: `A home=${addressOf(home)},C abroad=${addressOf(abroad)}`,
    VITE_UPDATE_HOST: `localhost:${receiver.port}`,
  });

  const env = { NODE_EXTRA_CA_CERTS: certificate.cert };
  const first = launch({ build, env });
  const page = await first.page();
  await first.waitForLog('[radar] BS_OFF reason=first sent queue=0');
  // The page leaves it to the host.
  expect(home.asked()).toEqual(['/']);
  await abroad.stop();
  const probe = () => page.evaluate(() => ruredazidar.radarProbe());
  expect(await probe()).toMatchObject({ verdictCode: 'BS_ON' });
  await home.stop();
  expect(await probe()).toMatchObject({ verdictCode: 'NO_NET' });
  expect(receiver.asked()).toEqual(['/report', '/report', '/report']);
  await receiver.stop();
  await page.evaluate(() => ruredazidar.profileSaveSettings({ radarEnabled: false }));
  expect(await first.quit()).toBe(0);

  const next = launch({ build, env, home: first.home });
  await next.waitForLog('[radar] init enabled=false');
  const status = await (await next.page()).evaluate(() => ruredazidar.radarGetStatus());
  expect(status).toMatchObject({ enabled: false, lastVerdict: 'NO_NET', queued: 0 });
});
