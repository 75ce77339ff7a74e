import { afterEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { useSettings } from '../platform/settings';
import { connectXmpp, disconnectXmpp } from './connection';
import { pingNow } from './keep-alive';
import { sessionPlan } from './plan';
import { getXmpp, setXmpp, type XmppClient } from './runtime';
import { householdAccounts, sharedServer } from './testing';

const INTERVAL_MS = 25_000;
const TIMEOUT_MS = 15_000;

afterEach(async () => {
  vi.useRealTimers();
  await disconnectXmpp();
  Object.assign(sessionPlan, { noteAlive: [] });
});

/** The faked time goes on while this waits. */
const becomes = (conn: string) =>
  vi.waitFor(() => expect(useSession.getState().conn).toBe(conn), { timeout: 10_000 });

it('notices a pulled cable, and leaves a line alone that answers', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  useSettings.setState({ xmppWsUrl: link.wsUrl });
  const noteAlive = vi.fn();
  Object.assign(sessionPlan, { noteAlive: [noteAlive] });
  const said = async () => JSON.stringify(await link.heard());

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  await connectXmpp(mama);
  const client = getXmpp();
  vi.advanceTimersByTime(INTERVAL_MS);
  await vi.waitFor(async () => expect(await said()).toContain('urn:xmpp:ping'));
  await vi.waitFor(async () => expect((await said()).match(/ping-/g)).toHaveLength(2));
  vi.advanceTimersByTime(TIMEOUT_MS);
  expect(getXmpp()).toBe(client);
  expect(noteAlive).toHaveBeenLastCalledWith(true);

  await link.freeze();
  vi.advanceTimersByTime(INTERVAL_MS);
  await vi.advanceTimersByTimeAsync(TIMEOUT_MS);
  await becomes('reconnecting');
  expect(noteAlive).toHaveBeenLastCalledWith(false);
  await link.restore();
  await becomes('online');
  expect(getXmpp()).not.toBe(client);
});

it('leaves a line alone on which the server is still busy with what stood before', async () => {
  const line = { takenAt: Number.POSITIVE_INFINITY, stop: vi.fn() };
  const client = {
    lastTakenAt: () => line.takenAt,
    iqCaller: { request: () => Promise.reject(new Error('no answer')) },
    stop: line.stop,
  };
  setXmpp(client as unknown as XmppClient);
  pingNow();
  await new Promise((resolve) => setTimeout(resolve));
  expect(line.stop).not.toHaveBeenCalled();
  line.takenAt = performance.now();
  pingNow();
  await vi.waitFor(() => expect(line.stop).toHaveBeenCalledOnce());
  setXmpp(null);
});
