/** What is as quiet as this counts as silence, and speech close to the microphone as all there is. */
const QUIETEST_DB = -50;
const LOUDEST_DB = -8;

/** Browsers free nothing that a running context has ever listened to, so it may have so many of those. */
const MOST_ENDED = 20;

/** All meters share one, and the last of them closes it. */
let context: AudioContext | null = null;
/** How each of them listens to its stream in a new one. */
const running = new Map<Meter, (context: AudioContext) => void>();
/** What the context listens to, or has ever listened to. */
let streams = 0;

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
  const samples = new Float32Array(waves);
  // It may lose its track before it is listened to anew.
  const sound = new MediaStream(stream.getAudioTracks());
  let source: MediaStreamAudioSourceNode;
  let analyser: AnalyserNode;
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
  const listen = (shared: AudioContext) => {
    source = shared.createMediaStreamSource(sound);
    analyser = new AnalyserNode(shared, { fftSize: waves });
    source.connect(analyser);
    streams++;
  };
  if (!context || streams - running.size >= MOST_ENDED) context = renew(context);
  // One that was made before the user had touched anything stands still until it is asked again.
  context.resume().catch(() => {});
  listen(context);
  running.set(meter, listen);
  return meter;
}

function renew(before: AudioContext | null): AudioContext {
  const next = new AudioContext();
  streams = 0;
  for (const listen of running.values()) listen(next);
  void before?.close();
  return next;
}
