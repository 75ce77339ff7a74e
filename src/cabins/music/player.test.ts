import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { startSecureFileServer } from '../../platform/testing/servers';
import { steadyNow } from '../lead/clock';
import { measureDuration } from './length';
import { FIRST_CLICK_MS, largestDistance, makeClicks, openListeners } from './listeners.fixture';
import { readMp3Frames } from './mp3';
import { MusicPlayer } from './player';

// Leaves room for a busy machine: how exact it is on a quiet one says the figure `music.offset`.
const IN_STEP_MS = 50;
const LONG_SILENCE =
  'ZkxhQ4AAACL/////AAAAAAAAC7gA8AAAEsAAAAAAAAAAAAAAAAAAAAAA//h6CAD//uQAABCdVv/4eggB//6PAAAQAFf/+HoIAv/+MgAAECdR';

let life = new AbortController();

afterEach(() => {
  life.abort();
  life = new AbortController();
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it.each([
  ['decoded', 60],
  ['long', 660],
])('lets all hear the same beat of a %s song, though their clocks differ', async (_, seconds) => {
  const people = [{ ahead: 0 }, { ahead: 3_600_000, latency: 60 }, { ahead: -3000 }];
  const listeners = await openListeners(people);
  onTestFinished(() => {
    for (const { remove } of listeners) remove();
  });
  const [mama, papa, anna] = listeners;
  if (!mama || !papa || !anna) throw new Error('somebody is missing');
  await mama.lead.claim();
  // Each answer tells more about the other's clock.
  await sleep(3000);
  const track = makeClicks(seconds);
  mama.sync.change({ do: 'queue', queue: [track] }, { do: 'play', index: 0 });
  const { t0: beginsAt = 0 } = mama.sync.state ?? {};
  const hearAll = async () => {
    const since = Date.now();
    await sleep(5000);
    for (const other of [papa, anna]) {
      expect(largestDistance(mama, other, since)).toBeLessThan(IN_STEP_MS);
    }
  };
  await hearAll();
  // Clicks are heard by the machine's clock, which is set right now and then.
  const { timeOrigin } = mama.page.performance;
  const setRightBy = Date.now() - timeOrigin - mama.page.performance.now();
  const firstBeatAt = beginsAt + setRightBy + FIRST_CLICK_MS;
  // Without its beginning the next one comes half a second later.
  for (const { clicks } of listeners) expect((clicks[0] ?? 0) - firstBeatAt).toBeLessThan(480);

  mama.sync.change({ do: 'pause' });
  await sleep(500);
  const heard = mama.clicks.length;
  await sleep(1500);
  expect(mama.clicks).toHaveLength(heard);
  mama.sync.change({ do: 'seek', positionMs: 40_200 }, { do: 'resume' });
  await hearAll();
});

it('goes on without a break when another one leads, and with the next song', async () => {
  const slowLines = [
    { ahead: 0, latency: 200 },
    { ahead: 60_000, latency: 200 },
  ];
  const [mama, papa] = await openListeners(slowLines);
  if (!mama || !papa) throw new Error('somebody is missing');
  onTestFinished(() => {
    for (const { remove } of [mama, papa]) remove();
  });
  await mama.lead.claim();
  const queue = [makeClicks(9), makeClicks(5)];
  mama.sync.change({ do: 'queue', queue }, { do: 'play', index: 0 });
  await sleep(5000);
  await mama.lead.handOver('listener 1');
  await sleep(14_500);
  expect(papa.lead.isLeader).toBe(true);
  for (const { clicks } of [mama, papa]) {
    const pauses = clicks.slice(1).map((click, index) => click - (clicks[index] ?? 0));
    const isLong = (pause: number) => pause > 600;
    // Nothing but the silence between the songs.
    expect(pauses.filter(isLong)).toHaveLength(1);
    expect(clicks.length).toBeGreaterThan(22);
  }
  expect(largestDistance(mama, papa)).toBeLessThan(IN_STEP_MS);
});

it('tries what fails again after growing pauses, and asks no stranger unasked', async () => {
  vi.useFakeTimers();
  const fetching = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('no line'));
  const player = new MusicPlayer(life.signal, () => {});
  const track = makeClicks(1);
  player.setTarget({ track, startAt: 0 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(player.stateOf(track)).toMatchObject({ at: 'failed' });
  expect(fetching.mock.calls.length).toBeGreaterThan(3);
  expect(fetching.mock.calls.length).toBeLessThan(7);

  const foreign = { ...track, id: 'foreign', url: 'https://stranger.test/song.mp3' };
  fetching.mockClear();
  player.setTarget({ track: foreign, startAt: 0 });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(player.stateOf(foreign)).toEqual({ at: 'unasked' });
  expect(fetching).not.toHaveBeenCalled();
  player.request(foreign);
  expect(player.stateOf(foreign)).toEqual({ at: 'loading' });
});

it('ends the fetching of songs that are skipped, and keeps only the playing and the next one', async () => {
  const path = (index: number) => `/${index}`;
  const answers = [0, 1, 2, 3].map((index) => [path(index), { size: 9e6, gapMs: 50 }]);
  const server = await startSecureFileServer(Object.fromEntries(answers));
  onTestFinished(() => server.stop());
  const player = new MusicPlayer(life.signal, () => {});
  for (const index of [0, 1, 2, 3]) {
    const track = { ...makeClicks(1), url: server.url + path(index) };
    player.setTarget({ track, startAt: steadyNow() });
    player.request(track);
    await expect.poll(server.asked).toHaveLength(index + 1);
    await expect.poll(server.open).toBe(1);
  }

  const songs = Array.from({ length: 4 }, () => makeClicks(1));
  for (const [index, track] of songs.entries()) {
    player.preload(songs[index + 1] ?? null);
    player.setTarget({ track, startAt: steadyNow() + 60_000 });
    await expect.poll(() => player.stateOf(track)?.at).toBe('loaded');
  }
  expect(songs.map((track) => player.stateOf(track)?.at)).toEqual([
    ...[undefined, undefined, undefined],
    'loaded',
  ]);
});

it('begins a long song again that has failed to start', async () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play').mockRejectedValueOnce(new Error());
  const player = new MusicPlayer(life.signal, () => {});
  const track = makeClicks(660);
  player.setTarget({ track, startAt: steadyNow() });
  await expect.poll(() => player.stateOf(track)?.at, { timeout: 5000 }).toBe('failed');
  await expect.poll(() => play.mock.results.length, { timeout: 9000 }).toBe(2);
  expect(player.stateOf(track)?.at).toBe('loaded');
});

it('unpacks no file that may hold more than it tells', async () => {
  const unpack = vi.spyOn(AudioContext.prototype, 'decodeAudioData');
  const player = new MusicPlayer(life.signal, () => {});
  // It says that it plays for a tenth of a second. A kilobyte of such silence takes two minutes.
  const silence = await (await fetch(`data:audio/flac;base64,${LONG_SILENCE}`)).blob();
  const track = { ...makeClicks(1), url: URL.createObjectURL(silence) };
  player.setTarget({ track, startAt: steadyNow() });
  await vi.waitFor(() => expect(player.stateOf(track)).toMatchObject({ at: 'loaded' }));
  expect(unpack).not.toHaveBeenCalled();

  // Nor does the user's agreement to fetch one file hold for another.
  const foreign = { ...track, url: 'https://stranger.test/song.mp3' };
  player.request(foreign);
  const other = { ...foreign, url: 'https://tracker.test/song.mp3' };
  player.setTarget({ track: other, startAt: steadyNow() });
  await vi.waitFor(() => expect(player.stateOf(other)).toEqual({ at: 'unasked' }));
});

it.each([
  [100, true],
  [20_000, false],
])('shows the cover of a song that is %i dots wide: %s', async (side, isShown) => {
  const sides = [side & 255, side >> 8, side & 255, side >> 8];
  const picture = [
    ...latin('GIF89a'),
    ...sides,
    0,
    0,
    0,
    0x2c,
    0,
    0,
    0,
    0,
    ...sides,
    0,
    2,
    1,
    0,
    0,
    0x3b,
  ];
  const cover = [0, ...latin('image/gif'), 0, 3, 0, ...picture];
  const frame = [...latin('APIC'), 0, 0, 0, cover.length, 0, 0, ...cover];
  const tag = [...latin('ID3'), 4, 0, 0, 0, 0, 0, frame.length, ...frame];
  const silence = Array.from({ length: 9 }, () => [0xff, 0xfb, 0xe4, ...Array(957).fill(0)]);
  const song = new Blob([new Uint8Array([tag, ...silence].flat())]);
  const track = { ...makeClicks(1), url: URL.createObjectURL(song) };
  const player = new MusicPlayer(life.signal, () => {});
  player.setTarget({ track, startAt: steadyNow() });
  await vi.waitFor(() => expect(player.stateOf(track)).toMatchObject({ at: 'loaded' }));
  const state = player.stateOf(track);
  expect(state?.at === 'loaded' && state.cover !== null).toBe(isShown);
});

it('leaves nothing open behind it', async () => {
  const contexts: AudioContext[] = [];
  const RealContext = AudioContext;
  vi.stubGlobal(
    'AudioContext',
    class extends RealContext {
      constructor(options?: AudioContextOptions) {
        super(options);
        contexts.push(this);
      }
    },
  );
  const { contexts: playing } = vi.spyOn(HTMLMediaElement.prototype, 'play').mock;
  const player = new MusicPlayer(life.signal, () => {});
  player.setTarget({ track: makeClicks(660), startAt: steadyNow() });
  await vi.waitUntil(() => playing.length > 0, { timeout: 10_000 });
  life.abort();
  await vi.waitFor(() => {
    expect(contexts.map(({ state }) => state)).toEqual(['closed']);
    expect(playing).toMatchObject([{ paused: true }]);
  });
});

it('measures songs and recordings, and refuses what has no sound', async () => {
  const song = await (await fetch(makeClicks(700).url)).blob();
  expect(await measureDuration(song)).toBe(700_000);
  const context = new AudioContext();
  const output = context.createMediaStreamDestination();
  new ConstantSourceNode(context).connect(output);
  expect(await measureDuration(await record(output.stream))).toBeGreaterThan(500);
  await context.close();

  const canvas = document.createElement('canvas');
  const drawing = setInterval(() => canvas.getContext('2d')?.fillRect(0, 0, 9, 9), 30);
  const film = await record(canvas.captureStream());
  clearInterval(drawing);
  for (const other of [film, new Blob(['Письмо']), new Blob()]) {
    await expect(measureDuration(other)).rejects.toMatchObject({ code: 'not_music' });
  }
});

it('knows where everything lies in an MP3 file whose parts are packed differently', async () => {
  const frame = (kind: number, bytes: number) => {
    const silence = new Uint8Array(bytes);
    silence.set([0xff, 0xfb, kind]);
    return silence;
  };
  const tag = new Uint8Array([
    ...new TextEncoder().encode('ID3'),
    4,
    0,
    0,
    0,
    0,
    1,
    2,
    ...Array(130),
  ]);
  // At 320 and at 32 kilobits a second.
  const dense = Array.from({ length: 100 }, () => frame(0xe4, 960));
  const sparse = Array.from({ length: 2400 }, () => frame(0x14, 96));
  const file = new Blob([tag, ...dense, ...sparse]);
  expect(await measureDuration(file)).toBe(2500 * 24);
  const { offsets = [] } = (await readMp3Frames(file)) ?? {};
  expect([offsets[0], offsets[101]]).toEqual([140, 140 + 96_000 + 96]);
});

async function record(stream: MediaStream): Promise<Blob> {
  const recorder = new MediaRecorder(stream);
  const recorded = new Promise<Blob>((resolve) => {
    recorder.ondataavailable = ({ data }) => resolve(data);
  });
  recorder.start();
  await sleep(1000);
  recorder.stop();
  return recorded;
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

function latin(text: string): number[] {
  return [...text].map((letter) => letter.charCodeAt(0));
}
