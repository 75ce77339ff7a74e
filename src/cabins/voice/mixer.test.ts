/*
 * Tests the voice mixer with real audio: oscillators make tones of known strength, and the results
 * are measured at the media elements that play them. The stubs only record each AudioContext and
 * each played element, then let them work as usual. Settings and speakers live in global stores,
 * so every test gets a new mixer, and its end aborts `life` and puts the volumes back.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { callController } from '../../calls/controller';
import type { CallSession } from '../../calls/types';
import { bareJid } from '../../common/jid';
import { measureAmplitude } from '../../media/peer/level';
import type { CabinPerson } from '../../platform/setting-values';
import { useSettings } from '../../platform/settings';
import { SILENCE, useSpeakers } from '../session/state';
import { type CabinSound, VoiceMixer } from './mixer';
import { setGuestVoice, setVoicePrefs } from './prefs';

const papa = bareJid('papa@home.example');
/**
 * Taken before the stub is in place, so the contexts of the test tones stay out of `contexts`,
 * which must all be closed in the end.
 */
const RealContext = AudioContext;

let life: AbortController;
let mixer: VoiceMixer;
/** All that has been opened, and must not stay so. */
let contexts: AudioContext[];
let players: Set<HTMLMediaElement>;

beforeEach(() => {
  life = new AbortController();
  contexts = [];
  players = new Set();
  vi.stubGlobal(
    'AudioContext',
    class extends RealContext {
      constructor() {
        super();
        contexts.push(this);
      }
    },
  );
  // The real method has to be taken before the spy replaces it, or the spy would call itself
  // without end.
  const { play } = HTMLMediaElement.prototype;
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (
    this: HTMLMediaElement,
  ) {
    players.add(this);
    return play.call(this);
  });
  mixer = new VoiceMixer(life.signal);
});
afterEach(() => {
  life.abort();
  useSettings.setState({ cabinPeople: {}, callVolume: 100, musicVolume: 100 });
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

it('plays each voice as loud as the user wants it, also louder than it comes', async () => {
  const stream = makeTone(0.05);
  const sound = { voices: [{ nick: 'papa', person: papa, stream }], own: null, isDeafened: false };
  // Starts from volume 1 and unmuted each time, because `setVoicePrefs` merges into what is stored
  // and an earlier wish would linger. The preferences come before `update`, which reads them, and
  // the wait lets the gain settle.
  async function hear(wish: Partial<CabinPerson>, more?: Partial<CabinSound>) {
    setVoicePrefs(papa, { volume: 1, muted: false, ...wish });
    mixer.update({ ...sound, ...more });
    await sleep(300);
    return measureAtEar();
  }
  const plain = await hear({});
  expect(plain).toBeGreaterThan(0.03);

  expect(await hear({ volume: 0.5 })).toBeCloseTo(plain * 0.5, 2);
  // The tone peaks at 0.05 × 2.5 = 0.125, far below the limiter's -3 dB (about 0.71), so the boost
  // is not held down.
  expect(await hear({ volume: 2.5 })).toBeGreaterThan(plain * 2.3);
  expect(await hear({ muted: true, volume: 3 })).toBe(0);
  expect(await hear({ volume: 3 }, { isDeafened: true })).toBe(0);
  useSettings.setState({ callVolume: 40 });
  // 2 × 0.4 = 0.8 is not above 1, so the plain player does this without the amplifier.
  expect(await hear({ volume: 2 })).toBeCloseTo(plain * 0.8, 2);
  useSettings.setState({ callVolume: 100, musicVolume: 50 });
  // With no voices the mixer drops papa and plays the same tone as music, which follows
  // `musicVolume` and not his preferences.
  const music = { voices: [], music: stream };
  expect(await hear({}, music)).toBeCloseTo(plain * 0.5, 2);
  expect(await hear({}, { ...music, isDeafened: true })).toBe(0);

  const call = vi.spyOn(callController, 'current', 'get');
  call.mockReturnValue({ state: 'active' } as CallSession);
  expect(await hear({})).toBeCloseTo(plain * 0.2, 2);
  call.mockRestore();

  // The room hides who they are.
  setGuestVoice('guest', { volume: 0.5 });
  const guest = { nick: 'guest', person: null, stream };
  expect(await hear({}, { voices: [guest] })).toBeCloseTo(plain * 0.5, 2);

  // The system may stop what makes voices louder.
  const running = contexts.filter(({ state }) => state === 'running');
  // Without a running context the mixer falls back to the plain player, whose volume ends at 1, so
  // 2.5 sounds like 1.
  await Promise.all(running.map((context) => context.suspend()));
  expect(await hear({ volume: 2.5 })).toBeCloseTo(plain, 2);
  // Counts as the user's touch, which resumes the context; its state change makes the mixer update
  // itself.
  window.dispatchEvent(new Event('keydown'));
  expect(await hear({ volume: 2.5 })).toBeGreaterThan(plain * 2.3);
});

it('tells who speaks, and leaves nothing open', async () => {
  // Speech begins above a mean of 0.02: 0.3 is well over it, 0.001 never reaches it.
  const [loud, quiet, own] = [makeTone(0.3), makeTone(0.001), makeTone(0.3)];
  const voices = [
    { nick: 'papa', person: papa, stream: loud },
    { nick: 'olya', person: null, stream: quiet },
  ];
  setVoicePrefs(papa, { volume: 2 });
  mixer.update({ voices, own, isDeafened: false });
  await vi.waitFor(() => {
    expect(useSpeakers.getState()).toEqual({ nicks: new Set(['papa']), isSelf: true });
  });
  // Papa and the own microphone go while the quiet voice stays, so silence must be reported with a
  // voice still open.
  mixer.update({ voices: voices.slice(1), own: null, isDeafened: false });
  await vi.waitFor(() => expect(useSpeakers.getState()).toEqual(SILENCE));

  life.abort();
  await vi.waitFor(() => expect(contexts.every(({ state }) => state === 'closed')).toBe(true));
  expect([...players].filter(({ srcObject }) => srcObject !== null)).toEqual([]);
});

/** Of all that plays, as loud as it plays. */
async function measureAtEar(): Promise<number> {
  // While a louder copy plays, the original goes on muted beside it; counting both would add the
  // voice twice.
  const playing = [...players].filter(({ muted, srcObject }) => srcObject && !muted);
  const loudness = playing.map(async ({ volume, srcObject }) => {
    const { read, stop } = measureAmplitude(srcObject as MediaStream);
    await sleep(200);
    const amplitude = read();
    stop();
    // An element's volume does not change its stream, so it is multiplied in here: half volume
    // gives half the amplitude.
    return volume * amplitude;
  });
  return (await Promise.all(loudness)).reduce((sum, one) => sum + one, 0);
}

function makeTone(amplitude: number): MediaStream {
  const context = new RealContext();
  const output = context.createMediaStreamDestination();
  const tone = new OscillatorNode(context, { frequency: 440 });
  tone.connect(new GainNode(context, { gain: amplitude })).connect(output);
  tone.start();
  return output.stream;
}

function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
