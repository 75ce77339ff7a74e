/*
 * Schedules one chirp on a Web Audio context: two bursts of filtered noise, then a gliding tone of
 * four partials, all through one master gain. Every start, ramp and stop is set in advance
 * relative to a single start time, so live and offline contexts are served alike. The sources are
 * gathered in one list, whose last entry tells when the chirp is over. The same function then
 * unplugs the master gain that a caller may use to cut the chirp short.
 */
import type { AssistantPrefs } from '../../platform/assistant-prefs';

type Voice = AssistantPrefs['voice'];
/** An answer gets a shorter chirp than a greeting. */
export type SpeakingMode = 'preview' | 'hello' | 'reply';

interface VoicePreset {
  /** In Hz; the pitch is a multiple of it. */
  root: number;
  /** In seconds. */
  duration: number;
  /** Moments of the tone from 0 to 1, and the pitch then. */
  pitch: readonly (readonly [moment: number, factor: number])[];
  /** In Hz, and how far in cents. */
  vibrato: number;
  depth: number;
  /** Weight of the upper partials. */
  brightness: number;
  /** In Hz; 0 for a steady tone. */
  pulse: number;
}

/**
 * Each curve begins at moment 0, where playTone sets the pitch outright, and its moments ascend up
 * to 1. Factors stay above zero, since an exponential ramp cannot reach it. For soft the pitch
 * falls from 545 × 1.22 ≈ 665 Hz to 545 × 0.76 ≈ 414 Hz.
 */
const VOICES: Readonly<Record<Voice, VoicePreset>> = {
  soft: {
    ...{ root: 545, duration: 1.03, vibrato: 5.1, depth: 9, brightness: 0.28, pulse: 0 },
    pitch: [
      [0, 1.22],
      [0.12, 0.94],
      [0.38, 1.04],
      [0.75, 0.9],
      [1, 0.76],
    ],
  },
  crystal: {
    ...{ root: 780, duration: 0.89, vibrato: 6.6, depth: 6, brightness: 0.72, pulse: 0 },
    pitch: [
      [0, 0.9],
      [0.1, 1.24],
      [0.29, 1.05],
      [0.8, 0.91],
      [1, 0.81],
    ],
  },
  cosmic: {
    ...{ root: 385, duration: 1.3, vibrato: 3.6, depth: 17, brightness: 0.18, pulse: 0 },
    pitch: [
      [0, 0.76],
      [0.2, 1.03],
      [0.48, 0.94],
      [0.8, 0.84],
      [1, 0.66],
    ],
  },
  curious: {
    ...{ root: 610, duration: 1.08, vibrato: 5.7, depth: 10, brightness: 0.4, pulse: 0 },
    pitch: [
      [0, 1.15],
      [0.12, 0.92],
      [0.5, 0.84],
      [0.83, 1.17],
      [1, 1.42],
    ],
  },
  bubble: {
    ...{ root: 620, duration: 1.07, vibrato: 9, depth: 23, brightness: 0.38, pulse: 7.2 },
    pitch: [
      [0, 1.17],
      [0.16, 0.82],
      [0.32, 1.11],
      [0.48, 0.88],
      [0.66, 1.05],
      [1, 0.72],
    ],
  },
};

const REPLY_PART = 0.57;
/**
 * The tone starts while the second burst, which lasts from 0.082 to 0.117 s, is still sounding, so
 * no gap opens between them.
 */
const LEAD_IN_S = 0.095;
const LOUDNESS = 0.29;
const ENVELOPE_STEPS = 192;

interface Burst {
  offset: number;
  length: number;
  filter: BiquadFilterType;
  frequency: number;
  peak: number;
}

/** What opens the beak. */
const BURSTS: readonly Burst[] = [
  { offset: 0, length: 0.072, filter: 'bandpass', frequency: 4900, peak: 0.19 },
  { offset: 0.082, length: 0.035, filter: 'lowpass', frequency: 900, peak: 0.33 },
];

interface Chirp {
  volume: number;
  voice: Voice;
  mode: SpeakingMode;
}

/** Lets the assistant chirp once; the result silences it. */
export function synthAssistantVoice(
  context: BaseAudioContext,
  { voice, volume, mode }: Chirp,
  start = context.currentTime + 0.015,
): () => void {
  const preset = VOICES[voice];
  const length = preset.duration * (mode === 'reply' ? REPLY_PART : 1);
  // Volume runs from 0 to 1 and is clamped: 2 sounds like 1, a gain of 0.29.
  const master = new GainNode(context, { gain: Math.min(1, Math.max(0, volume)) * LOUDNESS });
  master.connect(context.destination);
  const sources: AudioScheduledSourceNode[] = [
    ...BURSTS.map((burst) => playBurst(context, master, start, burst)),
    ...playTone(context, master, start + LEAD_IN_S, length, preset),
  ];
  let isOver = false;
  function stop(): void {
    // Stopping the sources makes the last one fire "ended", which leads back here; the flag lets
    // the body run once.
    if (isOver) return;
    isOver = true;
    master.disconnect();
    for (const source of sources) source.stop();
  }
  // The last partial stops 5 ms after the waver and later than both bursts, so nothing is cut off.
  // This relies on the tone standing last in the list.
  sources.at(-1)?.addEventListener('ended', stop);
  return stop;
}

function playBurst(
  context: BaseAudioContext,
  master: AudioNode,
  start: number,
  { offset, length, filter, frequency, peak }: Burst,
): AudioScheduledSourceNode {
  const buffer = new AudioBuffer({
    length: Math.ceil(context.sampleRate * length),
    sampleRate: context.sampleRate,
  });
  buffer.copyToChannel(noise(buffer.length), 0);
  const source = new AudioBufferSourceNode(context, { buffer });
  const colour = new BiquadFilterNode(context, { type: filter, frequency, Q: 0.7 });
  const gain = new GainNode(context, { gain: 0 });
  const from = start + offset;
  gain.gain.setValueAtTime(0, from);
  gain.gain.linearRampToValueAtTime(peak, from + 0.2 * length);
  // An exponential ramp can't end at zero, so it goes down to a tiny value and the next line sets
  // the true silence.
  gain.gain.exponentialRampToValueAtTime(0.00001, from + 0.95 * length);
  gain.gain.setValueAtTime(0, from + length);
  source.connect(colour).connect(gain).connect(master);
  source.start(from);
  source.stop(from + length);
  return source;
}

/** The same each time, so that the voice is one. */
function noise(length: number): Float32Array<ArrayBuffer> {
  const samples = new Float32Array(length);
  let state = 2718;
  for (let at = 0; at < length; at += 1) {
    // Math.imul keeps the low 32 bits and the shift makes the sum unsigned, so the next line maps
    // it into -1 to 1. The first state is 1,243,115,877, which gives about -0.42.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    samples[at] = (state / 0xffffffff) * 2 - 1;
  }
  return samples;
}

/** Four partials that waver together; the last one ends the chirp. */
function playTone(
  context: BaseAudioContext,
  master: AudioNode,
  start: number,
  length: number,
  { root, pitch, vibrato, depth, brightness, pulse }: VoicePreset,
): AudioScheduledSourceNode[] {
  const end = start + length;
  const waver = new OscillatorNode(context, { frequency: vibrato });
  const waverDepth = new GainNode(context, { gain: 0 });
  waverDepth.gain.setValueAtTime(0, start);
  // The waver fades in over the first 35% of the tone. Its depth is in cents because it feeds
  // detune, which bends all partials by the same interval.
  waverDepth.gain.linearRampToValueAtTime(depth, start + 0.35 * length);
  waver.connect(waverDepth);
  waver.start(start);
  waver.stop(end + 0.02);

  // Even at brightness 1 these add up to about 0.95, so the partials together stay below full
  // scale before the master gain.
  const amplitudes = [0.65, 0.19, 0.034 + 0.042 * brightness, 0.008 + 0.023 * brightness];
  const partials = amplitudes.map((amplitude, index) => {
    const partial = new OscillatorNode(context);
    for (const [moment, factor] of pitch) {
      const frequency = root * factor * (index + 1);
      // A ramp needs an earlier event to start from, and the point at moment 0 supplies it.
      if (moment === 0) partial.frequency.setValueAtTime(frequency, start);
      else partial.frequency.exponentialRampToValueAtTime(frequency, start + length * moment);
    }
    const gain = new GainNode(context, { gain: 0 });
    gain.gain.setValueCurveAtTime(envelope(amplitude, pulse, length), start, length);
    waverDepth.connect(partial.detune);
    partial.connect(gain).connect(master);
    partial.start(start);
    partial.stop(end + 0.025);
    return partial;
  });
  return [waver, ...partials];
}

function envelope(amplitude: number, pulse: number, length: number): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: ENVELOPE_STEPS }, (_, step) => {
    const moment = step / (ENVELOPE_STEPS - 1);
    const attack = Math.min(1, moment / 0.065);
    // Moment times length gives seconds, so the pulse keeps its rate in a shorter reply. The
    // factor swings between 0.72 and 1.
    const tremolo = pulse ? 0.86 + 0.14 * Math.cos(2 * Math.PI * pulse * moment * length) : 1;
    // Both ends are exactly 0, the first through the attack and the last through the decay, so the
    // tone neither starts nor stops with a click. Halfway the decay alone leaves 0.5 ** 0.7 ≈
    // 0.62.
    return amplitude * attack * (1 - moment) ** 0.7 * tremolo;
  });
}
