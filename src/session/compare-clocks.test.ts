import { afterEach, expect, it, vi } from 'vitest';
import { serverNow } from '../chats/server-clock';
import { useSettings } from '../platform/settings';
import { compareClocks, compareClocksAfterSleep } from './compare-clocks';
import { connectXmpp, disconnectXmpp } from './connection';
import { sessionPlan } from './plan';
import { householdAccounts } from './testing';

const HOUR_MS = 60 * 60_000;
const realNow = Date.now;

afterEach(async () => {
  await disconnectXmpp();
  vi.restoreAllMocks();
});

const offMs = () => Math.abs(serverNow() - realNow());

it('knows the server’s time whatever this device’s clock says, now and in the next run', async () => {
  let aheadMs = 5 * HOUR_MS;
  vi.spyOn(Date, 'now').mockImplementation(() => realNow() + aheadMs);
  const { mama } = await householdAccounts();
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  Object.assign(sessionPlan, { online: [compareClocks] });
  await connectXmpp(mama);
  await vi.waitFor(() => expect(offMs()).toBeLessThan(5_000));

  // Somebody sets the clock right.
  aheadMs = 0;
  expect(offMs()).toBeLessThan(5_000);

  // The page's own clock stands still while the computer sleeps.
  await compareClocks();
  const pageNow = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => pageNow() - 8 * HOUR_MS);
  expect(offMs()).toBeGreaterThan(HOUR_MS);
  compareClocksAfterSleep();
  expect(offMs()).toBeLessThan(5_000);
  await disconnectXmpp();

  // What the next run knows before its first connection.
  aheadMs = -3 * HOUR_MS;
  await connectXmpp(mama);
  await vi.waitFor(() => expect(offMs()).toBeLessThan(5_000));
  vi.resetModules();
  const nextRun = await import('../chats/server-clock');
  expect(Math.abs(nextRun.serverNow() - realNow())).toBeLessThan(5_000);
});
