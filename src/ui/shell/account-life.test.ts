import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../../chats/store';
import { showPrompt, usePrompt } from '../../kit/prompt';
import { followAccount } from './account-life';
import { useIsOffline, watchOffline } from './offline-flag';

let stops: (() => void)[];

beforeEach(() => {
  vi.useFakeTimers();
  stops = [followAccount(), watchOffline()];
});

afterEach(() => {
  for (const stop of stops) stop();
  useSession.getState().reset();
  vi.useRealTimers();
});

it('leaves no question of one account to the next', () => {
  useSession.getState().setOnline('mama@household.test/desk');
  showPrompt({ title: 'Изменить сообщение', initial: 'Ключ под ковриком', onSubmit() {} });
  useSession.getState().reset();
  expect(usePrompt.getState().request).toBeNull();
});

it('alarms about a lost connection only whoever is logged in', () => {
  const { setOnline, setReconnecting, reset } = useSession.getState();
  const afterLongWait = () => {
    vi.advanceTimersByTime(60_000);
    return useIsOffline.getState();
  };
  expect(afterLongWait()).toBe(false);
  setOnline('mama@household.test/desk');
  setReconnecting();
  expect(afterLongWait()).toBe(true);
  reset();
  expect(afterLongWait()).toBe(false);
});
