import { onNextTouch } from '../../alerts/touch';
import { registerCallSink } from '../../calls/audio/call-audio';

const SMOOTHING_S = 0.02;
/** Long enough for a last sound to fade. */
const REST_MS = 1000;
/** It runs for so long before it tells what is heard. */
const SETTLING_S = 0.15;
/** What it has told is true for so long. */
const FRESH_MS = 500;

/** Where the music sounds: there, where calls do. It ends with `life`. */
export class MusicOutput {
  readonly context = new AudioContext({ latencyHint: 'playback' });
  /** Whether sounds can be placed. */
  isReady = false;
  private readonly gain = this.context.createGain();
  private restTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    life: AbortSignal,
    private readonly onReady: () => void,
  ) {
    this.gain.connect(this.context.destination);
    this.context.onstatechange = () => void this.settle();
    void this.settle();
    const unregister = registerCallSink(this.context);
    // Browsers may let it begin only when the user has touched the page.
    onNextTouch(() => this.wake());
    life.addEventListener('abort', () => {
      clearTimeout(this.restTimer);
      this.context.onstatechange = null;
      unregister();
      void this.context.close();
    });
  }

  wake(): void {
    clearTimeout(this.restTimer);
    this.restTimer = undefined;
    if (this.context.state !== 'suspended') return;
    this.context.resume().catch(() => {});
  }

  /** Silence costs as much as sound. */
  rest(): void {
    this.restTimer ??= setTimeout(() => void this.context.suspend().catch(() => {}), REST_MS);
  }

  setVolume(volume: number): void {
    this.gain.gain.setTargetAtTime(volume, this.context.currentTime, SMOOTHING_S);
  }

  /** When a sound has to be played, by the context's clock, to be heard at a moment of `steadyNow()`. */
  timeOf(moment: number): number {
    const sincePage = moment - performance.timeOrigin;
    const heard = this.lastHeard();
    if (heard) return heard.contextTime + (sincePage - heard.performanceTime) / 1000;
    const { currentTime, baseLatency, outputLatency = 0 } = this.context;
    return currentTime + (sincePage - performance.now()) / 1000 - baseLatency - outputLatency;
  }

  /** A closed way in. */
  connect(source: AudioNode): GainNode {
    const gain = new GainNode(this.context, { gain: 0 });
    source.connect(gain).connect(this.gain);
    return gain;
  }

  /** Resolves at that time of the context. Timers would be late in a hidden window. */
  async reach(time: number): Promise<void> {
    const silence = new ConstantSourceNode(this.context, { offset: 0 });
    silence.connect(this.gain);
    silence.start();
    silence.stop(Math.max(time, this.context.currentTime));
    await new Promise((resolve) => {
      silence.onended = resolve;
    });
    silence.disconnect();
  }

  private async settle(): Promise<void> {
    this.isReady = false;
    if (this.context.state !== 'running') return;
    await this.reach(this.context.currentTime + SETTLING_S);
    this.isReady = this.context.state === 'running';
    if (this.isReady) this.onReady();
  }

  private lastHeard() {
    const { contextTime = 0, performanceTime = 0 } = this.context.getOutputTimestamp();
    const isFresh = contextTime > 0 && performance.now() - performanceTime < FRESH_MS;
    return isFresh ? { contextTime, performanceTime } : null;
  }
}
