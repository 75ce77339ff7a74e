import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useSettings } from '../platform/settings';
import { defaultSettings } from '../platform/settings-table';
import {
  CALL_SOUNDS,
  MESSAGE_SOUNDS,
  playCallSound,
  playHangupSound,
  playMessageSound,
  previewSound,
  setRingVolumeLive,
  stopCallSound,
  stopPreview,
} from './sounds';

const FILES = [...MESSAGE_SOUNDS, ...CALL_SOUNDS].map(({ file }) => file);
const OWN_FILES = ['sounds/boot-orvanta.mp3', 'sounds/call-hangup.mp3'];

/** Every element that was started, in order. */
let started: HTMLAudioElement[];

beforeEach(() => {
  started = [];
  useSettings.setState(defaultSettings());
  const { play } = HTMLAudioElement.prototype;
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (
    this: HTMLAudioElement,
  ) {
    started.push(this);
    return play.call(this);
  });
});
afterEach(() => {
  stopCallSound();
  vi.restoreAllMocks();
});

/** What sounds now, by file. */
const sounding = () =>
  started.filter(({ paused }) => !paused).map(({ src }) => src.replace(/.*\/|\.mp3$/g, ''));

it('has equally loud signals, and louder rings, that begin and end without a click', async () => {
  const files = [...FILES, ...OWN_FILES];
  const rings = CALL_SOUNDS.map(({ file }) => file);
  const heard = await Promise.all(files.map((file) => listen(`/${file}`)));
  for (const [at, { samples, loudness }] of heard.entries()) {
    const edges = [...samples.slice(0, 8), ...samples.slice(-8)].map(Math.abs);
    expect.soft(loudness, files[at]).toBeCloseTo(rings.includes(files[at] ?? '') ? -14 : -20, 0);
    expect.soft(Math.max(...edges), files[at]).toBeLessThan(0.003);
  }
});

it('cuts off a signal by the next one, and obeys the switch unless it is forced', () => {
  playMessageSound();
  useSettings.setState({ messageSoundId: 'gone', soundOnMessage: false });
  playMessageSound();
  expect(sounding()).toEqual(['msg-orvanta-beep']);
  playMessageSound({ force: true });
  expect(sounding()).toEqual(['msg-sonar']);
});

it('replaces one preview by the next, and never a real ring', () => {
  previewSound('call-beacon', 'call');
  previewSound('call-arpeggio', 'call');
  expect(sounding()).toEqual(['call-arpeggio']);
  playCallSound();
  expect(sounding()).toEqual(['call-telemetry']);
  playCallSound();
  previewSound('call-beacon', 'call');
  stopPreview();
  expect(sounding()).toEqual(['call-telemetry']);
  expect(started).toHaveLength(3);

  useSettings.setState({ ringVolume: 30 });
  setRingVolumeLive();
  expect(started.at(-1)).toMatchObject({ volume: 0.3, loop: true });
  playHangupSound();
  expect(sounding()).toEqual(['call-hangup']);
});

/** The samples at 48 kHz, and how loud the loudest 400 ms are to people's ears. */
async function listen(url: string) {
  const response = await fetch(url);
  const bytes = await response.arrayBuffer();
  const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(bytes);
  const samples = sound.getChannelData(0);
  // The weighting of ITU-R BS.1770.
  const context = new OfflineAudioContext(1, sound.length, 48_000);
  const shelf = new IIRFilterNode(context, {
    feedforward: [1.53512486, -2.69169619, 1.19839281],
    feedback: [1, -1.69065929, 0.73248077],
  });
  const highPass = new IIRFilterNode(context, {
    feedforward: [1, -2, 1],
    feedback: [1, -1.99004745, 0.99007225],
  });
  const source = new AudioBufferSourceNode(context, { buffer: sound });
  source.connect(shelf).connect(highPass).connect(context.destination);
  source.start();
  const weighted = (await context.startRendering()).getChannelData(0);
  const length = 0.4 * 48_000;
  let [sum, most] = [0, 0];
  for (const [at, sample] of weighted.entries()) {
    sum += sample ** 2 - (weighted[at - length] ?? 0) ** 2;
    most = Math.max(most, sum / length);
  }
  return { samples, loudness: -0.691 + 10 * Math.log10(most) };
}
