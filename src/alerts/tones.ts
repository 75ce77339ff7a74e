import { useSettings } from '../platform/settings';

const SILENCE = 0.0001;
/** A context that runs keeps the processor and the sound card awake. */
const REST_AFTER_MS = 1_000;

interface Tone {
  type: OscillatorType;
  hz: number;
  /** 0 to 1. */
  volume: number;
  /** All times are in seconds. */
  start?: number;
  attack: number;
  length: number;
  /** Where the pitch goes from `hz`. */
  bend?: (pitch: AudioParam, now: number) => void;
}

let context: AudioContext | null = null;
let resting: ReturnType<typeof setTimeout> | undefined;

/** Some browsers let tones sound only after this was called by a touch. */
export function unlockAudio(): void {
  wake();
}

/** Stands in for the message signal where no file can be played. */
export function synthMessageChime(): void {
  const volume = 0.2 * (useSettings.getState().msgVolume / 100);
  playTone({ type: 'sine', hz: 880, volume, attack: 0.015, length: 0.12 });
  playTone({ type: 'sine', hz: 1174.66, volume, start: 0.1, attack: 0.015, length: 0.18 });
}

/** Stands in for the ring. */
export function synthRingTone(): void {
  const bend = (pitch: AudioParam, now: number) => pitch.setValueAtTime(660, now + 0.15);
  playTone({
    type: 'triangle',
    hz: 520,
    volume: 0.18 * ringGain(),
    attack: 0.02,
    length: 0.45,
    bend,
  });
}

/** Somebody has let go of the key that they hold to talk. */
export function playRadioBlip(): void {
  const bend = (pitch: AudioParam, now: number) =>
    pitch.exponentialRampToValueAtTime(700, now + 0.06);
  playTone({
    type: 'square',
    hz: 1400,
    volume: 0.12 * ringGain(),
    attack: 0.005,
    length: 0.07,
    bend,
  });
}

function ringGain(): number {
  return useSettings.getState().ringVolume / 100;
}

export function playTone({ type, hz, volume, start = 0, attack, length, bend }: Tone): void {
  const output = wake();
  if (!output || volume === 0) return;
  const now = output.currentTime + start;
  const oscillator = new OscillatorNode(output, { type, frequency: hz });
  oscillator.frequency.setValueAtTime(hz, now);
  bend?.(oscillator.frequency, now);
  const envelope = new GainNode(output, { gain: SILENCE });
  envelope.gain.setValueAtTime(SILENCE, now);
  envelope.gain.exponentialRampToValueAtTime(volume, now + attack);
  envelope.gain.exponentialRampToValueAtTime(SILENCE, now + length);
  oscillator.connect(envelope).connect(output.destination);
  oscillator.start(now);
  oscillator.stop(now + length);
}

/** The one context, running until a moment after the last tone; null where there is no sound. */
function wake(): AudioContext | null {
  try {
    context ??= new AudioContext();
  } catch {
    return null;
  }
  const { state } = context;
  // Refused until the user has touched the page.
  if (state !== 'running') context.resume().catch(() => {});
  clearTimeout(resting);
  resting = setTimeout(() => context?.suspend().catch(() => {}), REST_AFTER_MS);
  return context;
}
