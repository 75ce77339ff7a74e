import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { pretendWindows } from '../windows/stand-in';
import { createAppSound } from './capture';

const TONE = fileURLToPath(new URL('./tone.fixture.mjs', import.meta.url));

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-sound-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

function makeAppSound(tone: string) {
  for (const [name, value] of Object.entries(pretendWindows(folder, TONE))) vi.stubEnv(name, value);
  vi.stubEnv('TONE', tone);
  const page = new AbortController();
  const ends: [AbortSignal, string][] = [];
  let bytes = 0;
  const { handlers, stop } = createAppSound({
    tell(asker, _name, said) {
      if (typeof said === 'string') ends.push([asker, said]);
      else bytes += said.length;
    },
    log: () => {},
  });
  const start = (asker = page.signal) => handlers.appSoundStart(asker);
  return { page, ends, start, stop, heard: () => bytes };
}

it.each([
  ['end 3', 'notfound'],
  ['end 1 notfound', 'notfound'],
  ['end 0', 'failed'],
  ['end 4', 'failed'],
  ['end 5 activate 80070005', 'failed'],
  ['end 8', 'failed'],
])('tells the page why the capture has ended: %s', async (tone, reason) => {
  const { page, ends, start } = makeAppSound(tone);
  expect(start()).toBe(true);
  await vi.waitFor(() => expect(ends).toEqual([[page.signal, reason]]));
});

it('ends a capture that is silent for too long, or whose program is missing', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const { ends, start, heard } = makeAppSound('stall');
  start();
  await vi.waitFor(() => expect(heard()).toBeGreaterThan(0));
  vi.advanceTimersByTime(10_000);
  expect(ends).toEqual([]);
  vi.advanceTimersByTime(15_000);
  await vi.waitFor(() => expect(ends).toMatchObject([[{}, 'failed']]));

  vi.stubEnv('SystemRoot', join(folder, 'missing'));
  start();
  await vi.waitFor(() => expect(ends).toHaveLength(2));
});

it('ends a capture that sends more than anybody can hear', async () => {
  const { ends, start, heard } = makeAppSound('flood');
  start();
  await vi.waitFor(() => expect(ends).toMatchObject([[{}, 'failed']]), 4000);
  expect(heard()).toBeLessThan(4_000_000);
});

it('plays for one page at a time, until that page or the application goes', async () => {
  const { page, ends, start, stop, heard } = makeAppSound('440');
  const second = new AbortController();
  start();
  await vi.waitFor(() => expect(heard()).toBeGreaterThan(20_000));
  start(second.signal);
  await vi.waitFor(() => expect(ends).toEqual([[page.signal, 'stopped']]));
  second.abort();
  await vi.waitFor(() => expect(ends).toHaveLength(2));
  start();
  stop();
  await vi.waitFor(() => expect(ends).toHaveLength(3));
  const before = heard();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(heard()).toBe(before);
});

it('has nothing to offer on other systems', () => {
  const { start } = makeAppSound('440');
  vi.stubEnv('ORVANTA_SYSTEM', 'linux');
  expect(start()).toBe(false);
});
