import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createPace } from './pace';

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance', 'setTimeout'] }));
afterEach(() => void vi.useRealTimers());

/** How long this many parts take, after the line has kept the first of them waiting. */
async function send(keepPace: ReturnType<typeof createPace>, parts: number, waitedMs = 0) {
  const startedAt = performance.now();
  vi.advanceTimersByTime(waitedMs);
  for (let part = 0; part < parts; part++) {
    const turn = keepPace(part === 0 ? waitedMs : 0);
    await vi.runAllTimersAsync();
    await turn;
  }
  return performance.now() - startedAt;
}

it('goes as fast as it can until the line stands still, and then at the pace of the line', async () => {
  const keepPace = createPace();
  expect(await send(keepPace, 49)).toBe(0);
  // Fifty parts in half a second.
  await send(keepPace, 1, 500);
  expect(await send(keepPace, 100)).toBeGreaterThan(900);
  expect(await send(keepPace, 300)).toBeLessThan(2_900);
});

it('goes on as fast as before when the line was broken for a while', async () => {
  const keepPace = createPace();
  await send(keepPace, 49);
  await send(keepPace, 1, 500);
  // At once, and once more after a while.
  await send(keepPace, 1, 30_000);
  expect(await send(keepPace, 100)).toBeLessThan(1_100);
  await send(keepPace, 1, 30_000);
  expect(await send(keepPace, 100)).toBeLessThan(4_000);
});
