/** What is as quiet as this counts as silence, and speech close to the microphone as all there is. */
const QUIETEST_DB = -50;
const LOUDEST_DB = -8;

/** All meters share one, and the last of them closes it. */
let context: AudioContext | null = null;
const running = new Set<Meter>();

export interface Meter {
  /** From 0 to 1, at this moment. */
  read(): number;
  stop(): void;
}

/** Measures how loud a stream is, as the ear has it. Whoever hears it hears no difference. */
export function measureLevel(stream: MediaStream): Meter {
  const { read, stop } = measureAmplitude(stream);
  return {
    read() {
      const share = (20 * Math.log10(read()) - QUIETEST_DB) / (LOUDEST_DB - QUIETEST_DB);
      return Math.min(1, Math.max(0, share));
    },
    stop,
  };
}

/** The same as the plain mean of its last waves, a power of two of them, where silence is exactly 0. */
export function measureAmplitude(stream: MediaStream, waves = 1024): Meter {
  context ??= new AudioContext();
  // One that was made before the user had touched anything stands still until it is asked again.
  context.resume().catch(() => {});
  const analyser = context.createAnalyser();
  analyser.fftSize = waves;
  const source = context.createMediaStreamSource(stream);
  source.connect(analyser);
  const samples = new Float32Array(analyser.fftSize);
  const meter: Meter = {
    read() {
      analyser.getFloatTimeDomainData(samples);
      let sum = 0;
      for (const sample of samples) sum += sample * sample;
      return Math.sqrt(sum / samples.length);
    },
    stop() {
      source.disconnect();
      running.delete(meter);
      if (running.size > 0) return;
      void context?.close();
      context = null;
    },
  };
  running.add(meter);
  return meter;
}
