/*
 * Tests the capture from the host's bytes to a stream that can be heard, and the jitter buffer by
 * itself. `makeHost` puts a bridge in place whose listeners are kept in sets; the tone goes
 * through them into the real worklet, and `listen` measures what comes out. Since capturing looks
 * the bridge up when it is called, the host has to be set first. The buffer test needs no host and
 * pushes and pulls by hand.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { BRIDGE_GLOBAL, type PlatformBridge } from '../../common/bridge';
import { type AppSoundCapture, captureAppSound } from './capture';
import { PcmJitterBuffer } from './pcm-buffer';

type EndReason = Parameters<Parameters<PlatformBridge['onAppSoundEnd']>[0]>[0];

const captures: AppSoundCapture[] = [];
const timers: ReturnType<typeof setInterval>[] = [];

afterEach(() => {
  // Stopping a capture calls the bridge, so this comes before the host is taken away. `splice(0)`
  // also empties the list for the next test.
  for (const capture of captures.splice(0)) capture.stop();
  for (const timer of timers.splice(0)) clearInterval(timer);
  setHost(undefined);
});

function setHost(host: Partial<PlatformBridge> | undefined): void {
  Object.assign(globalThis, { [BRIDGE_GLOBAL]: host });
  installSubstitutes({});
}

/** A host whose music program plays a tone; with `answer` it can't start, or ends at once. */
function makeHost(answer: 'tone' | 'never' | EndReason = 'tone') {
  const chunks = new Set<(bytes: Uint8Array) => void>();
  const ends = new Set<(reason: EndReason) => void>();
  const end = (reason: EndReason) => {
    for (const listener of ends) listener(reason);
  };
  // Makes a subscribing function for one set; what it returns unsubscribes. The sizes of the sets
  // therefore show whether a capture has let go of everything.
  const follow =
    <Listener>(listeners: Set<Listener>) =>
    (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    };
  const send = (bytes: Uint8Array) => {
    for (const listener of chunks) listener(bytes);
  };
  const appSoundStop = vi.fn(async () => true as const);
  setHost({
    platform: 'win32',
    appSoundStop,
    onAppSoundPcm: follow(chunks),
    onAppSoundEnd: follow(ends),
    async appSoundStart() {
      // Said of an earlier one.
      end('stopped');
      // The timeout lets `appSoundStart` answer true first, so the end arrives as that of a
      // capture which had started.
      if (answer === 'tone') playTone(send);
      else if (answer !== 'never') setTimeout(() => end(answer));
      return answer !== 'never';
    },
  });
  return { end, appSoundStop, listening: () => chunks.size + ends.size };
}

/** 600 Hz, half as loud on the right, in pieces that end anywhere. */
function playTone(send: (bytes: Uint8Array) => void): void {
  const startedAt = performance.now();
  let sent = 0;
  timers.push(
    setInterval(() => {
      // 48,000 frames of 4 bytes are 192 bytes a millisecond. Counting from the start makes up for
      // late ticks, and the missing byte lets pieces end within a sample: after 10 ms 1,919 bytes
      // are due, which is 479 frames and 3 bytes.
      const due = Math.floor((performance.now() - startedAt) * 192) - 1;
      const bytes = Uint8Array.from({ length: due - sent }, (_, at) => toneByte(sent + at));
      sent = due;
      send(bytes);
    }, 10),
  );
}

function toneByte(at: number): number {
  const wave = Math.sin((Math.floor(at / 4) / 48_000) * 600 * 2 * Math.PI);
  // The first two bytes of a frame are the left sample, the other two the right one. Of the full
  // 32,768 the peaks are 0.49 and 0.24, which the test expects.
  const sample = Math.round(wave * (at % 4 < 2 ? 16_000 : 8_000));
  // The low byte goes first. The mask also turns negative samples into two's complement: -2
  // becomes 254, 255.
  return at % 2 === 0 ? sample & 255 : (sample >> 8) & 255;
}

it('lets the page hear what the music program plays, and ends with it', async () => {
  const { end, appSoundStop, listening } = makeHost();
  const capture = await captureAppSound();
  captures.push(capture);
  // The first measurement may still contain silence from before the tone, so it is repeated until
  // it fits.
  await vi.waitFor(async () => {
    const [left, right] = await listen(capture.stream);
    expect(left).toMatchObject({ hertz: 600, loudness: 0.49 });
    expect(right).toMatchObject({ hertz: 600, loudness: 0.24 });
  });

  // After the first sound 'failed' means broken; before it, as in the table below, the same reason
  // means not connected.
  end('failed');
  expect(capture.life.reason).toMatchObject({ code: 'app_sound_broken' });
  expect(capture.stream.active).toBe(false);
  expect(appSoundStop).toHaveBeenCalledOnce();
  expect(listening()).toBe(0);
});

it.each([
  ['never', 'app_sound_unavailable'],
  ['notfound', 'app_sound_not_found'],
  ['failed', 'app_sound_not_connected'],
] as const)('says why there is no sound: %s', async (answer, code) => {
  const { listening } = makeHost(answer);
  await expect(captureAppSound()).rejects.toMatchObject({ code });
  // A failed start has to unsubscribe as well, or its listeners would hear the next capture.
  expect(listening()).toBe(0);
});

it('offers nothing where no host has it', async () => {
  await expect(captureAppSound()).rejects.toMatchObject({ code: 'app_sound_unavailable' });
});

it('loses no byte of chunks that end within a sample, and keeps the delay short', () => {
  const buffer = new PcmJitterBuffer(6);
  // Steps of 1,024 are exactly 1/32 of full loudness, so `pull` can multiply by 32 and get back
  // each sample's position.
  const samples = new Int16Array(Array.from({ length: 16 }, (_, at) => at * 1024));
  const bytes = new Uint8Array(samples.buffer);
  const pull = (length: number) => {
    const [left, right] = [new Float32Array(length), new Float32Array(length)];
    buffer.pull(left, right);
    return [...left].flatMap((sample, at) => [sample * 32, (right[at] ?? 0) * 32]);
  };
  for (const [from, to] of [
    [0, 3],
    [3, 9],
    [9, 10],
    [10, 16],
  ])
    buffer.push(bytes.slice(from, to));
  // The pieces hold four whole frames together, samples 0 to 7. Two more frames are asked for, and
  // they are silence.
  expect(pull(6)).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 0, 0, 0, 0]);

  // Six frames are kept; one long chunk stays whole.
  for (let at = 0; at < 32; at += 8) buffer.push(bytes.slice(at, at + 8));
  // Four chunks of two frames make eight, so the oldest chunk goes and samples 4 to 15 remain. The
  // seventh frame is silence.
  expect(pull(7)).toEqual([4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 0, 0]);
  buffer.push(bytes);
  expect(pull(8)).toEqual(Array.from(samples, (_, at) => at));
});

/** The pitch and the loudest wave of both sides. */
async function listen(stream: MediaStream) {
  const context = new AudioContext({ sampleRate: 48_000 });
  const splitter = new ChannelSplitterNode(context, { numberOfOutputs: 2 });
  context.createMediaStreamSource(stream).connect(splitter);
  const sides = [0, 1].map((side) => {
    // 8,192 samples last about 171 ms, so the wait of 300 ms below is long enough to fill the
    // window.
    const analyser = new AnalyserNode(context, { fftSize: 8192 });
    splitter.connect(analyser, side);
    return analyser;
  });
  await new Promise((resolve) => setTimeout(resolve, 300));
  const heard = sides.map((analyser) => {
    const waves = new Float32Array(analyser.fftSize);
    analyser.getFloatTimeDomainData(waves);
    // Counts where the wave rises through zero, once in each period. At 600 Hz the window has
    // about 102 of them, which gives 598 Hz; rounding to steps of 20 takes away the error of the
    // cut-off periods.
    const rises = waves.filter((wave, at) => wave >= 0 && (waves[at - 1] ?? 0) < 0).length;
    const hertz = Math.round((rises * 48_000) / waves.length / 20) * 20;
    return { hertz, loudness: Math.round(Math.max(...waves) * 100) / 100 };
  });
  await context.close();
  return heard;
}
