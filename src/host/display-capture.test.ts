import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createDisplayCapture } from './display-capture';

const SCREEN = { sourceId: 'screen:0:0', audio: true };
const WINDOW = { sourceId: 'window:7:0', audio: false };
const picture = { isEmpty: () => false, toDataURL: () => 'data:picture' };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function makeDesktop({ hasComputerSound = true } = {}) {
  const sources = [SCREEN, WINDOW].map(({ sourceId }) => ({
    id: sourceId,
    name: `Окно ${sourceId}`,
    thumbnail: picture,
    appIcon: null,
  }));
  const log = vi.fn();
  const getSources = async () => [...sources] as never;
  const { handlers, decideDisplayCapture } = createDisplayCapture({
    getSources,
    hasComputerSound,
    log,
  });
  const page = new AbortController().signal;
  const capture = async (from = page, wantsAudio = true) => {
    const streams = await decideDisplayCapture(from, wantsAudio);
    return streams && [(streams.video as { id: string }).id, streams.audio];
  };
  return { ...handlers, capture, log, page, sources };
}

it('lists what can be shown, with pictures', async () => {
  expect(await makeDesktop().listDisplaySources()).toMatchObject([
    { id: SCREEN.sourceId, kind: 'screen', thumbnail: 'data:picture', appIcon: null },
    { id: WINDOW.sourceId, kind: 'window', thumbnail: 'data:picture', appIcon: null },
  ]);
});

it('grants each page what it has chosen last, and that once', async () => {
  const { page, capture, prepareDisplayCapture, log } = makeDesktop();
  const other = new AbortController().signal;
  expect(await capture()).toBeNull();
  expect(log).toHaveBeenLastCalledWith('display: отказ, нет выбора в окне');
  prepareDisplayCapture(other, WINDOW);
  prepareDisplayCapture(page, WINDOW);
  prepareDisplayCapture(page, SCREEN);
  expect(await Promise.all([capture(), capture(), capture(other)])).toEqual([
    [SCREEN.sourceId, 'loopback'],
    null,
    [WINDOW.sourceId, undefined],
  ]);
});

it('refuses a choice that is old, and a window that has been closed', async () => {
  const { page, capture, prepareDisplayCapture, sources } = makeDesktop();
  for (const [ageMs, granted] of [
    [29_000, true],
    [31_000, false],
    [-1_000, false],
  ] as const) {
    prepareDisplayCapture(page, WINDOW);
    vi.setSystemTime(Date.now() + ageMs);
    expect((await capture()) !== null).toBe(granted);
  }
  prepareDisplayCapture(page, WINDOW);
  sources.pop();
  expect(await capture()).toBeNull();
});

it('adds the sound only where it exists and both the user and the page want it', async () => {
  const silent = makeDesktop({ hasComputerSound: false });
  silent.prepareDisplayCapture(silent.page, SCREEN);
  expect(await silent.capture()).toEqual([SCREEN.sourceId, undefined]);
  const { page, capture, prepareDisplayCapture } = makeDesktop();
  prepareDisplayCapture(page, SCREEN);
  expect(await capture(page, false)).toEqual([SCREEN.sourceId, undefined]);
});

it.each([
  null,
  {},
  { sourceId: 7 },
  { sourceId: 'tab:1' },
  { sourceId: `screen:${'1'.repeat(191)}` },
])('takes no other choice: %j', (choice) => {
  const { page, prepareDisplayCapture } = makeDesktop();
  expect(prepareDisplayCapture(page, choice)).toBe(false);
});
