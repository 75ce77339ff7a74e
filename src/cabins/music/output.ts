import { onNextTouch } from '../../alerts/touch';
import { registerCallSink } from '../../calls/audio/call-audio';

const SMOOTHING_S = 0.02;
/** Long enough for a last sound to fade. */
const REST_MS = 1000;
const POLL_MS = 20;
/** What the output has told is true for so long; where it tells nothing, nobody waits longer. */
const FRESH_MS = 500;

/** Where the music sounds: there, where calls do. It ends with `life`. */
export class MusicOutput {
  readonly context = new AudioContext({ latencyHint: 'playback' });
  /** Whether sounds can be placed. */
  isReady = false;
  private readonly gain = this.context.createGain();
  private restTimer: ReturnType<typeof setTimeout> | undefined;
  private pollTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    life: AbortSignal,
    private readonly onReady: () => void,
  ) {
    this.gain.connect(this.context.destination);
    this.context.onstatechange = () => this.settle(performance.now());
    this.settle(performance.now());
    const unregister = registerCallSink(this.context);
    // Browsers may let it begin only when the user has touched the page.
    onNextTouch(() => this.wake());
    life.addEventListener('abort', () => {
      clearTimeout(this.restTimer);
      clearTimeout(this.pollTimer);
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

  /** When a sound has to be played, by the context's clock, to be heard at a moment of `musicNow()`. */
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

  /** It runs some moments before it tells what is heard. */
  private settle(since: number): void {
    clearTimeout(this.pollTimer);
    const isRunning = this.context.state === 'running';
    this.isReady = isRunning && (!!this.lastHeard() || performance.now() - since > FRESH_MS);
    if (this.isReady) this.onReady();
    else if (isRunning) this.pollTimer = setTimeout(() => this.settle(since), POLL_MS);
  }

  private lastHeard() {
    const { contextTime = 0, performanceTime = 0 } = this.context.getOutputTimestamp();
    const isFresh = contextTime > 0 && performance.now() - performanceTime < FRESH_MS;
    return isFresh ? { contextTime, performanceTime } : null;
  }
}
