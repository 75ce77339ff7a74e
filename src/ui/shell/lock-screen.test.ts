import { afterEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import { followLockScreen, useLockScreen } from './lock-screen';

const IDLE_MS = 25_000;

afterEach(() => vi.useRealTimers());

it('shows the chats only once the phone has put the app behind its lock screen', async () => {
  vi.useFakeTimers();
  const state = { overLockscreen: false };
  let finishExit = () => {};
  const exitLockscreen = vi.fn(() => new Promise<void>((resolve) => (finishExit = resolve)));
  const phone = startPhone({ KeepAlive: { lockscreenState: () => state, exitLockscreen } });
  const stop = followLockScreen();
  const isLockedAfter = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return useLockScreen.getState().isLocked;
  };
  expect(await isLockedAfter(0)).toBe(false);
  state.overLockscreen = true;
  document.dispatchEvent(new Event('visibilitychange'));
  expect(await isLockedAfter(IDLE_MS)).toBe(true);
  expect(exitLockscreen).toHaveBeenCalledOnce();
  // It hasn't worked, and is tried again.
  finishExit();
  expect(await isLockedAfter(IDLE_MS)).toBe(true);
  expect(exitLockscreen).toHaveBeenCalledTimes(2);
  state.overLockscreen = false;
  finishExit();
  expect(await isLockedAfter(0)).toBe(false);
  stop();
  phone.stop();
});
