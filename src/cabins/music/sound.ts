import type { MusicOutput } from './output';

/** A sound that begins at once would begin too late. */
export const SOON_S = 0.05;
const FADE_S = 0.015;

/** What sounds at the moment. All times are in seconds, by the clock of the output. */
export interface Sound {
  /** Where its beginning lies, as it plays now; null while nobody knows. */
  zero(): number | null;
  /** Until then it can be begun anew, and nobody notices. */
  isHeard(): boolean;
  setSpeed(speed: number): void;
  stop(): void;
}

/** From which time on a song is heard, and from which place on. */
export interface Start {
  readonly at: number;
  readonly position: number;
}

/** A song that begins in its middle fades in, too quickly to be heard and without a click. */
export function openSoftly({ gain }: GainNode, { at, position }: Start): void {
  gain.setValueAtTime(0, at);
  gain.linearRampToValueAtTime(1, at + (position > 0 ? FADE_S : 0));
}

export function closeSoftly(gain: GainNode, end: () => void): void {
  const now = gain.context.currentTime;
  gain.gain.cancelAndHoldAtTime(now);
  gain.gain.linearRampToValueAtTime(0, now + FADE_S);
  setTimeout(() => {
    end();
    gain.disconnect();
  }, FADE_S * 4000);
}

export function playBuffer(output: MusicOutput, buffer: AudioBuffer, start: Start): Sound {
  const { context } = output;
  const source = new AudioBufferSourceNode(context, { buffer });
  const gain = output.connect(source);
  openSoftly(gain, start);
  source.start(start.at, start.position);
  let speed = 1;
  let changedAt = start.at;
  let zeroThen = start.at - start.position;
  const zero = () => zeroThen - (speed - 1) * Math.max(0, context.currentTime - changedAt);
  return {
    zero,
    isHeard: () => context.currentTime + SOON_S > start.at,
    setSpeed(next) {
      if (next === speed) return;
      zeroThen = zero();
      changedAt = Math.max(start.at, context.currentTime);
      speed = next;
      source.playbackRate.value = next;
    },
    stop: () => closeSoftly(gain, () => source.stop()),
  };
}
