import { measureAmplitude } from '../../media/peer/level';

/** The mean of the waves from which on somebody speaks. */
const SPEECH = 0.02;
/** Nearly all that come between two looks, so that no short word is missed. */
const WAVES = 4096;
/** Bridges the pauses between words. */
const HOLD_MS = 400;

export interface Speech {
  isHeard(): boolean;
  stop(): void;
}

export function watchSpeech(stream: MediaStream): Speech {
  const { read, stop } = measureAmplitude(stream, WAVES);
  let until = 0;
  return {
    isHeard() {
      const now = performance.now();
      if (read() > SPEECH) until = now + HOLD_MS;
      return now < until;
    },
    stop,
  };
}
