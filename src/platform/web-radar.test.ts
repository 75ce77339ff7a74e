import { expect, it } from 'vitest';
import { startFileServer } from './testing/servers';
import { createWebRadar } from './web-radar';

const HEADERS = { 'access-control-allow-headers': 'content-type' };

it('tells closed borders from no network, also from a page', async () => {
  const receiver = await startFileServer({ '/report': { text: 'ok', headers: HEADERS } });
  const home = await startFileServer({ '/': { status: 404, text: '' } });
  const abroad = await startFileServer({ '/trace': { size: 1e9 } });
  const targets = [
    { label: 'A home      ', address: `${home.url}/` },
    { label: 'C abroad    ', address: `${abroad.url}/trace?short` },
  ];
  const radar = createWebRadar(targets, `${receiver.url}/report`);
  radar.setAccount('mama@household.test');

  expect(await radar.probe()).toMatchObject({
    ...{ verdictCode: 'BS_OFF', who: 'mama@household.test (браузер)' },
    rawReport: expect.stringMatching(/модель: браузер Chrome\/\d+ .+ vpn=false web=true\n/s),
  });
  expect(await abroad.asked()).toEqual([expect.stringMatching(/^\/trace\?short&_r=\d+$/)]);
  await abroad.stop();
  expect(await radar.probe()).toMatchObject({ verdictCode: 'BS_ON' });
  expect(new Set(await receiver.asked())).toEqual(new Set(['/report']));
  await receiver.stop();
  await home.stop();
  const { targets: found, verdictCode } = await radar.probe();
  expect(verdictCode).toBe('NO_NET');
  expect(found[0]?.hit).toEqual({ ok: false, detail: 'TypeError' });
  // Another page of this browser finds what this one has left.
  const next = createWebRadar(targets, '');
  expect(await next.status()).toMatchObject({ lastVerdict: 'NO_NET', queued: 1 });
  await next.probe();
  expect(await next.status()).toMatchObject({ queued: 0 });
});
