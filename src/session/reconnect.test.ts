/*
 * Checks on a fake clock when the reconnect timer fires, what cancels it and how a hopeful event
 * moves it. Every connect here fails, so each attempt arms the next one until the test ends.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import {
  clearReconnectTimer,
  hurryReconnect,
  resetReconnectAttempts,
  scheduleReconnect,
  setIntentionalStop,
  setLastLogin,
} from './reconnect';

const LOGIN = { user: 'mama', password: 'secret', domain: 'household.test' };

beforeEach(() => {
  vi.useFakeTimers();
  // Without jitter the attempts fall on whole seconds.
  vi.spyOn(Math, 'random').mockReturnValue(0);
  setIntentionalStop(false);
  setLastLogin(LOGIN);
});

// The timer and the attempt count live in the module and would leak into the next test.
afterEach(() => {
  clearReconnectTimer();
  resetReconnectAttempts();
  useSession.getState().reset();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function makeConnect() {
  const times: number[] = [];
  const start = Date.now();
  const connect = vi.fn(async () => {
    times.push((Date.now() - start) / 1000);
    throw new Error('no server');
  });
  return { connect, times };
}

it('tries again without end, after longer and longer waits', async () => {
  const { connect, times } = makeConnect();
  scheduleReconnect(connect);
  // The second call finds an attempt armed and must not add another.
  scheduleReconnect(connect);
  await vi.advanceTimersByTimeAsync(242_000);
  // The pauses between are 2, 4, 8, 16 and 32 seconds, then 60 each time.
  expect(times).toEqual([2, 6, 14, 30, 62, 122, 182, 242]);
  expect(connect).toHaveBeenLastCalledWith(LOGIN);
});

it('adds chance, so that a household does not return all at once', async () => {
  vi.mocked(Math.random).mockReturnValue(0.9999);
  const { connect } = makeConnect();
  scheduleReconnect(connect);
  // The jitter is floor(0.9999 * 1500) = 1499 ms, so the attempt is due at 2000 + 1499 = 3499 ms.
  await vi.advanceTimersByTimeAsync(3_498);
  expect(connect).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(connect).toHaveBeenCalledOnce();
});

it.each([
  ['the user left', () => setIntentionalStop(true)],
  ['the login is gone', () => setLastLogin(null)],
  ['the session is back', () => useSession.getState().setOnline('mama@household.test/desk')],
])('lets an armed attempt go when %s', async (_case, happen) => {
  const { connect } = makeConnect();
  scheduleReconnect(connect);
  happen();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(connect).not.toHaveBeenCalled();
});

it('comes sooner for every hope, and is never put off by a row of them', async () => {
  const { connect, times } = makeConnect();
  scheduleReconnect(connect);
  await vi.advanceTimersByTimeAsync(31_000);
  expect(times).toEqual([2, 6, 14, 30]);
  for (let hope = 0; hope < 5; hope++) {
    hurryReconnect(connect);
    await vi.advanceTimersByTimeAsync(500);
  }
  // The first hope, at 31 s, moves the attempt from 62 s to 33 s. Those that follow find it due
  // within two seconds and leave it.
  expect(times.slice(4)).toEqual([33]);
});
