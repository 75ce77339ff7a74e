import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createRadar, type RadarPorts } from './radar';
import type { RadarReport } from './report';
import { forBrowser } from './targets';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-03-01T20:59:00Z') });
});
afterEach(() => {
  vi.useRealTimers();
});

function makeRadar({ hasReceiver = true, stored = {} as unknown } = {}) {
  /** What the network lets through: groups of targets, and the reports. */
  const open = { groups: 'AC', reports: true };
  const disk = { state: stored };
  const reports: RadarReport[] = [];
  const ports: RadarPorts = {
    platform: 'desktop',
    targets: ['A', 'B', 'C'].map((group) => ({ label: `${group} one       `, address: group })),
    describeDevice: (account) => ({
      ...{ who: `${account} (ПК mama pc)`, operator: 'ПК Windows', model: 'ПК mama pc' },
      ...{ isVpn: false, platformLabel: 'ПК' },
    }),
    reach: async (address) => {
      if (!open.groups.includes(address)) throw Object.assign(new Error(), { code: 'EHOSTDOWN' });
      return { ok: true, detail: 'HTTP 200' };
    },
    send: hasReceiver
      ? async (report) => {
          if (open.reports) reports.push(report);
          return open.reports;
        }
      : null,
    sendLimitMs: 8_000,
    load: async () => disk.state,
    save: async (state) => {
      disk.state = structuredClone(state);
    },
    now: Date.now,
    after(delayMs, callback) {
      const timer = setTimeout(callback, delayMs);
      return () => clearTimeout(timer);
    },
    onRun: () => {},
    onFailure: () => {},
  };
  const radar = createRadar(ports);
  radar.setAccount(' mama@household.test ');
  return { radar, open, disk, reports, ports };
}

const sent = (reports: RadarReport[]) =>
  reports.splice(0).map(({ reason, title, delayedSec }) => [reason, title, delayedSec]);

it('reports the first result, each change, and every twelve hours that nothing has changed', async () => {
  const { radar, open, reports } = makeRadar();
  radar.setEnabled(true);
  await vi.advanceTimersByTimeAsync(14_000);
  expect((await radar.status()).lastVerdict).toBe('');
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(reports).toMatchObject([
    {
      ...{ user: 'radar-mama@household.test_(ПК_', title: 'Radar: BS_OFF', reason: 'first' },
      ...{ at: '2026-03-01T20:59:15.000Z', app: { platform: 'desktop' } },
      body: expect.stringContaining('когда: 2026-03-01 23:59:15 MSK\n'),
    },
  ]);
  expect(reports.splice(0)[0]?.body).toContain('B one        FAIL EHOSTDOWN\n');
  await vi.advanceTimersByTimeAsync(12 * HOUR_MS);
  expect(sent(reports)).toEqual([['heartbeat', 'Radar: BS_OFF', undefined]]);
  open.groups = 'A';
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(sent(reports)).toEqual([['changed', 'Radar: BS_ON', undefined]]);
  expect((await radar.status()).history.split('\n')).toHaveLength(25);
});

it('measures only when asked while it is switched off', async () => {
  const { radar, reports } = makeRadar();
  radar.setEnabled(true);
  radar.setEnabled(false);
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(await radar.status()).toMatchObject({ enabled: false, lastProbeAt: 0 });
  await radar.probe();
  expect(sent(reports)).toEqual([['manual', 'Radar: BS_OFF (manual)', undefined]]);
  await vi.advanceTimersByTimeAsync(24 * HOUR_MS);
  expect(reports).toEqual([]);
});

it('gives the network time to come back after the computer has slept', async () => {
  const { radar, open, reports } = makeRadar();
  radar.setEnabled(true);
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect(sent(reports)).toHaveLength(1);
  open.groups = '';
  vi.setSystemTime(Date.now() + HOUR_MS);
  await vi.advanceTimersByTimeAsync(29.5 * MINUTE_MS - 10_000);
  open.groups = 'AC';
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  expect((await radar.status()).history.split('\n')).toHaveLength(2);
  expect(reports).toEqual([]);
});

it('shares one run with everybody who asks during it', async () => {
  const { radar, reports, ports } = makeRadar();
  const reach = vi.spyOn(ports, 'reach');
  const results = await Promise.all([radar.probe(), radar.probe()]);
  expect(results[0]).toBe(results[1]);
  expect(reach).toHaveBeenCalledTimes(3);
  expect(reports).toHaveLength(1);
});

it('keeps reports while nobody takes them, and sends the oldest ten first', async () => {
  const { radar, open, reports, disk } = makeRadar();
  open.reports = false;
  for (let run = 0; run < 52; run++) {
    await radar.probe();
    vi.setSystemTime(Date.now() + 1_000);
  }
  expect((await radar.status()).queued).toBe(50);
  open.reports = true;
  await radar.probe();
  expect(sent(reports).map(([, , delayedSec]) => delayedSec)).toEqual([
    50, 49, 48, 47, 46, 45, 44, 43, 42, 41,
  ]);
  for (let run = 0; run < 4; run++) await radar.probe();
  expect((await radar.status()).queued).toBe(5);
  await radar.probe();
  expect(reports.at(-1)).not.toHaveProperty('delayed');
  expect(disk.state).toMatchObject({ queue: [] });
});

it('keeps nothing for sending where the build names no receiver', async () => {
  const queue = [{ payload: { reason: 'changed' }, queuedAt: 1 }];
  const { radar, disk } = makeRadar({ hasReceiver: false, stored: { queue } });
  expect(await radar.probe()).toMatchObject({ verdictCode: 'BS_OFF' });
  expect(disk.state).toMatchObject({ lastVerdict: 'BS_OFF', lastHeartbeat: 0, queue: [] });
});

it.each([undefined, 'text', { queue: {}, history: 5, lastVerdict: null }, { queue: [null, {}] }])(
  'starts anew from a damaged record: %j',
  async (stored) => {
    const { radar, reports } = makeRadar({ stored });
    expect(await radar.status()).toMatchObject({ history: '', lastVerdict: '', queued: 0 });
    await radar.probe();
    expect(reports).toHaveLength(1);
  },
);

it('ends also when nobody answers, neither targets nor receiver', async () => {
  const { radar, ports, disk } = makeRadar();
  ports.reach = () => new Promise(() => {});
  ports.send = () => new Promise(() => {});
  radar.setEnabled(true);
  await vi.advanceTimersByTimeAsync(15_000 + 4_000 + 8_000);
  expect(disk.state).toMatchObject({ lastVerdict: 'NO_NET', queue: [{}] });
  expect((await radar.status()).lastReport).toContain('A one        FAIL timeout');
  await vi.advanceTimersByTimeAsync(31 * MINUTE_MS);
  expect((await radar.status()).history.split('\n')).toHaveLength(2);
});

it('compares home with abroad also in a page, which can only ask web servers', () => {
  const named = [
    { label: 'A home      ', address: 'https://home.household.test/' },
    { label: 'C abroad    ', address: 'tcp://1.1.1.1:443' },
  ];
  const labels = (targets: typeof named) => forBrowser(targets).map(({ label }) => label.trim());
  expect(labels(named)).toEqual(['A home', 'C gstatic', 'C cloudflare']);
  const asked = named.map((one) => ({ ...one, address: 'https://one.household.test/' }));
  expect(labels(asked)).toEqual(['A home', 'C abroad']);
});
