import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { screen } from '../../../desktop/screen';
import { pretendWindows } from '../windows/stand-in';
import { createLinkInput } from './input';

const SHELL = fileURLToPath(new URL('./shell.fixture.mjs', import.meta.url));
const [RIGHT, LEFT] = ['screen:0:0', 'screen:1:0'];
const [SHIFT, A] = [160, 65];

let folder = '';

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'household-link-'));
  const orders = join(folder, 'orders');
  writeFileSync(orders, '');
  const env = { ...pretendWindows(folder, SHELL), LINK_ORDERS: orders };
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.useRealTimers();
  const orders = readFileSync(join(folder, 'orders'), 'utf8');
  for (const [, pid] of orders.matchAll(/^process (\d+)$/gm)) {
    try {
      // One that a test has stopped hears only now that it is to end.
      process.kill(Number(pid), 'SIGCONT');
    } catch {
      // It has ended.
    }
  }
  // One that is still starting writes into it for a moment.
  await rm(folder, { recursive: true, force: true, maxRetries: 50, retryDelay: 100 });
});

function makeComputer() {
  const sources = screen.getAllDisplays().map(({ id }, place) => {
    return { id: `screen:${place}:0`, name: `Экран ${place + 1}`, display_id: String(id) };
  });
  const input = createLinkInput({
    getSources: async () => sources as never,
    getDisplays: screen.getAllDisplays,
    toPixels: screen.dipToScreenPoint,
  });
  const { linkArm, linkInput, linkScreens, linkUseScreen } = input.handlers;
  const page = new AbortController();
  const { signal } = page;
  const lines = () => readFileSync(join(folder, 'orders'), 'utf8').split('\n').slice(0, -1);
  return {
    sources,
    page,
    disarm: input.disarm,
    settled: input.settled,
    screens: linkScreens,
    use: (id: unknown) => linkUseScreen(signal, id),
    arm: (on: unknown = true, from = signal) => linkArm(from, on),
    send: (event: unknown) => linkInput(signal, event),
    /** What has been injected, as "click -2880 0 1" or "key 65 true". */
    orders: () =>
      lines()
        .filter((line) => line.startsWith('{'))
        .map((line) => Object.values(JSON.parse(line)).join(' ')),
    /** Of the processes that have been ready, the oldest first. */
    processes: () =>
      lines()
        .filter((line) => line.startsWith('process'))
        .map((line) => Number(line.slice(8))),
  };
}

async function makeControlled() {
  const computer = makeComputer();
  await computer.use(RIGHT);
  expect(await computer.arm()).toBe(true);
  return computer;
}

const click = (b: unknown, x: unknown = 100, y: unknown = 100) => ({ op: 'click', x, y, b });
const key = (vk: unknown, down: unknown = true) => ({ op: 'key', vk, down });

it('clicks on each corner of two monitors, in pixels of the whole desktop', async () => {
  const { use, arm, send, screens, orders } = makeComputer();
  expect(await arm()).toBe(true);
  expect(send(click(1))).toBe(false);
  for (const { id, bounds } of await screens()) {
    expect(await use(id)).toBe(true);
    const { x = 0, y = 0, width = 0, height = 0 } = bounds ?? {};
    const [right, bottom] = [x + width - 1, y + height - 1];
    expect(send(click(1, x, y))).toBe(true);
    expect(send(click(2, right, bottom))).toBe(true);
    expect(send({ op: 'move', x: right + 1, y: bottom, b: 1 })).toBe(false);
    expect(send({ op: 'move', x: x - 0.5, y: bottom - 0.4, b: 1 })).toBe(true);
  }
  await vi.waitFor(() =>
    expect(orders()).toEqual([
      ...['click 0 0 1', 'click 1919 1079 2', 'move 0 1079 0'],
      ...['click -2880 0 1', 'click -2 1618 2', 'move -2880 1618 0'],
    ]),
  );
});

it('takes no other events', async () => {
  const { send, orders } = await makeControlled();
  for (const event of [
    ...[null, 'click', [], {}, { op: 'type', text: 'a' }, { ...click(1), op: 'constructor' }],
    ...[click(0), click(5), click('1'), click(1, '100'), click(1, Number.NaN), click(1, -1)],
    ...[key(17), key(112.5), key('65'), key(A, 1), { op: 'key', vk: A }, key(255)],
  ]) {
    expect(send(event), JSON.stringify(event)).toBe(false);
  }
  expect(send(key(162))).toBe(true);
  await vi.waitFor(() => expect(orders()).toEqual(['key 162 true']));
});

it('lets go of everything when control goes off, and takes it up again on the same screen', async () => {
  const { arm, send, orders, processes, settled } = await makeControlled();
  for (const event of [key(A), click(1), click(3, 7, 7), click(1, 9, 9), key(SHIFT)]) send(event);
  send(key(SHIFT, false));
  expect(await arm('true')).toBe(false);
  expect(send(key(A, false))).toBe(false);
  await settled();
  expect(orders().slice(6)).toEqual(['click 9 9 2', 'click 7 7 4', 'key 65 false']);
  expect(await arm()).toBe(true);
  expect(send(click(1))).toBe(true);
  expect(processes()).toHaveLength(2);
});

it('lets go when the page has gone, and obeys only the page that has control', async () => {
  const { page, arm, send, orders, settled, use } = await makeControlled();
  send(key(A));
  page.abort();
  await settled();
  expect(orders()).toEqual(['key 65 true', 'key 65 false']);
  expect(await arm()).toBe(false);
  expect(await arm(true, new AbortController().signal)).toBe(true);
  await use(LEFT);
  expect(send(key(A))).toBe(false);
});

it('lets go of the keys before another screen is used', async () => {
  const { send, use, orders } = await makeControlled();
  send(key(A));
  const using = use(LEFT);
  expect(send(key(A, false))).toBe(false);
  await using;
  await vi.waitFor(() => expect(orders()).toEqual(['key 65 true', 'key 65 false']));
});

it.each(['SIGKILL', 'SIGSTOP'] as const)('lets go although the process got %s', async (signal) => {
  const { send, disarm, orders, processes, settled } = await makeControlled();
  send(key(A));
  await vi.waitFor(() => expect(orders()).toHaveLength(1));
  process.kill(processes()[0] ?? 0, signal);
  disarm();
  await settled();
  expect(orders()).toEqual(['key 65 true', 'key 65 false']);
  expect(processes()).toHaveLength(2);
});

it('lets go of a key whose release the process never carried out', async () => {
  const { send, disarm, orders, processes, settled } = await makeControlled();
  send(key(SHIFT));
  await vi.waitFor(() => expect(orders()).toHaveLength(1));
  process.kill(processes()[0] ?? 0, 'SIGSTOP');
  send(key(SHIFT, false));
  disarm();
  await settled();
  expect(orders()).toEqual(['key 160 true', 'key 160 false']);
});

it('goes on with another process when one has ended, but not at once', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { send, orders, processes, disarm, settled } = await makeControlled();
  const loseProcess = async () => {
    process.kill(processes().at(-1) ?? 0);
    await vi.waitFor(() => expect(send({ op: 'move', x: 5, y: 5 })).toBe(false));
  };
  send(key(A));
  await vi.waitFor(() => expect(orders()).toHaveLength(1));
  await loseProcess();
  expect(send(click(1))).toBe(false);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(processes()).toHaveLength(1);
  vi.advanceTimersByTime(3100);
  await vi.waitFor(() => expect(send(click(1))).toBe(true));
  await vi.waitFor(() => expect(orders().slice(-2)).toEqual(['key 65 false', 'click 100 100 1']));

  // Control goes off while the next one starts.
  vi.stubEnv('LINK_START_MS', '700');
  await loseProcess();
  vi.advanceTimersByTime(3100);
  expect(send(key(A))).toBe(false);
  disarm();
  await settled();
  expect(orders().at(-1)).toBe('click 100 100 2');
});

it('keeps little for a process that hangs, and clicks longer than moves', async () => {
  const { send, orders, processes } = await makeControlled();
  const [pid = 0] = processes();
  process.kill(pid, 'SIGSTOP');
  let taken = 0;
  for (let x = 0; x < 1000; x++) if (send({ op: 'move', x, y: 5 })) taken++;
  expect(taken).toBeLessThanOrEqual(100);
  expect(send(click(1))).toBe(true);
  for (let time = 0; time < 1000; time++) if (send(key(A))) taken++;
  expect(taken).toBeLessThan(200);
  process.kill(pid, 'SIGCONT');
  await vi.waitFor(() => expect(orders()).toHaveLength(taken + 1));
});

it('does nothing late when the process starts slowly', async () => {
  vi.stubEnv('LINK_START_MS', '1000');
  const { use, arm, send, disarm, orders } = makeComputer();
  await use(RIGHT);
  const first = arm();
  expect(send(click(1))).toBe(false);
  disarm();
  expect(await first).toBe(false);
  expect(await arm()).toBe(true);
  send(click(3));
  await vi.waitFor(() => expect(orders()).toEqual(['click 100 100 3']));
});

it('has no control to give where the system or its shell has none', async () => {
  const { arm } = makeComputer();
  vi.stubEnv('SystemRoot', join(folder, 'missing'));
  expect(await arm()).toBe(false);
  vi.stubEnv('ORVANTA_SYSTEM', 'linux');
  expect(await arm()).toBe(false);
});

it.each([
  ['the number is the name', [['screen:12:0', '']], [12, 13], 0],
  ['one screen, one display', [['screen:0:0', '']], [2528732444], 0],
  [
    'nobody can tell',
    [
      ['screen:0:0', ''],
      ['screen:1:0', ''],
    ],
    [25, 26],
    null,
  ],
] as const)('finds the display without its name: %s', async (_why, ids, displays, found) => {
  const { linkScreens } = createLinkInput({
    getSources: async () => ids.map(([id, display_id]) => ({ id, display_id, name: 'a' })) as never,
    getDisplays: () => displays.map((id, x) => ({ id, bounds: { x, y: 0, width: 9, height: 9 } })),
    toPixels: (point) => point,
  }).handlers;
  expect((await linkScreens())[0]?.bounds?.x ?? null).toBe(found);
});

it.each(['window:1001:0', 'screen:a:0', ''])('forgets the screen when given %j', async (id) => {
  const { use, send } = await makeControlled();
  expect(await use(7)).toBe(false);
  expect(send(click(1))).toBe(true);
  expect(await use(id)).toBe(false);
  expect(send(click(2))).toBe(false);
});
