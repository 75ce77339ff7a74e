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
  expect(await send(keepPace, 9)).toBe(0);
  // Ten parts in half a second.
  await send(keepPace, 1, 500);
  expect(await send(keepPace, 20)).toBeGreaterThan(900);
  expect(await send(keepPace, 100)).toBeLessThan(4_600);
});
