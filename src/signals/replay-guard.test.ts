import { expect, it } from 'vitest';
import { createReplayGuard } from './replay-guard';

it('lets nobody who says too much silence the others', () => {
  let now = 0;
  const guard = createReplayGuard(() => now);
  const flood = Array.from({ length: 3000 }, (_, index) => guard.accept('stranger', `${index}`));
  expect(flood.filter(Boolean)).toHaveLength(2048);
  expect(guard.accept('mama', '1')).toBe(true);
  expect([guard.accept('mama', '1'), guard.accept('mama', '2')]).toEqual([false, true]);
  now += 11 * 60_000;
  expect(guard.accept('stranger', 'later')).toBe(true);
});
