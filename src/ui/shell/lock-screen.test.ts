import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { currentCall } from '../../calls/current-call';
import { lockScreen } from '../../platform/lock-screen';
import { followLockScreen, useLockScreen } from './lock-screen';

const phone = { isLocked: true, hasCall: true, notify: () => {} };
const exit = vi.fn(() => {
  phone.isLocked = false;
});
let stop: () => void;

beforeEach(async () => {
  vi.useFakeTimers();
  Object.assign(phone, { isLocked: true, hasCall: true });
  exit.mockClear();
  Object.assign(lockScreen, { isOver: async () => phone.isLocked, exit });
  Object.assign(currentCall, {
    isPresent: () => phone.hasCall,
    onChange(listener: () => void) {
      phone.notify = listener;
      return () => {};
    },
  });
  stop = followLockScreen();
  await vi.advanceTimersByTimeAsync(0);
});

afterEach(() => {
  stop();
  vi.useRealTimers();
});

it('gives the lock screen back when the call ends', () => {
  phone.notify();
  expect(useLockScreen.getState()).toEqual({ isLocked: true, hasCall: true });
  phone.hasCall = false;
  phone.notify();
  expect(exit).toHaveBeenCalledOnce();
  expect(useLockScreen.getState().isLocked).toBe(false);
});

it('does not stay over the lock screen for a call that never comes', async () => {
  phone.hasCall = false;
  await vi.advanceTimersByTimeAsync(24_999);
  expect(exit).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(exit).toHaveBeenCalledOnce();
});
