import { type Meter, measureAmplitude } from '../../../media/peer/level';
import { detectPlatform } from '../../../platform/detect';

const LOUDNESS = 4;

/** How loud one of the two speaks: heard at once where sound can be measured, else estimated. */
export function createVoice(glideMs: number) {
  let meter: Meter | null = null;
  let estimate = { from: 0, to: 0, sinceMs: 0 };

  function read(): number {
    if (meter) return Math.min(1, LOUDNESS * meter.read());
    const { from, to, sinceMs } = estimate;
    return from + (to - from) * Math.min(1, (performance.now() - sinceMs) / glideMs);
  }

  return {
    read,

    /** Measures this stream; gives the end of that. */
    hear(stream: MediaStream): () => void {
      const isHeard = stream.getAudioTracks().some(({ readyState }) => readyState === 'live');
      // A phone's processor has enough to do.
      if (!isHeard || detectPlatform() === 'android') return () => {};
      const own = measureAmplitude(stream);
      meter = own;
      return () => {
        own.stop();
        if (meter === own) meter = null;
      };
    },

    /** What the connection's statistics say; reached within the time until they say it again. */
    aim(level: number): void {
      estimate = { from: read(), to: level, sinceMs: performance.now() };
    },
  };
}
