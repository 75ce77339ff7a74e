import { onNextTouch } from '../../alerts/touch';
import { useCallRoute } from '../../calls/audio/state';
import { appLog } from '../../platform/log';

const SMOOTHING_S = 0.02;
/** Holds down what would be distorted. */
const LIMITER = { threshold: -3, knee: 0, ratio: 20, attack: 0.003, release: 0.1 };

export interface LouderVoice {
  stream: MediaStream;
  setGain(gain: number): void;
  stop(): void;
}

/** Makes voices louder than they come, which no player can. Nothing is open before one is needed. */
export class Amplifier {
  private context: AudioContext | undefined;

  /** `onReady`: browsers may let it begin only when the user has touched the page. */
  constructor(life: AbortSignal, onReady: () => void) {
    this.onReady = onReady;
    life.addEventListener('abort', () => void this.context?.close());
  }

  private readonly onReady: () => void;

  /** null while it can't; `onReady` tells when that has changed. */
  amplify(voice: MediaStream): LouderVoice | null {
    const context = this.open();
    if (context.state !== 'running') return null;
    const source = context.createMediaStreamSource(voice);
    const gain = context.createGain();
    const output = context.createMediaStreamDestination();
    source.connect(gain).connect(new DynamicsCompressorNode(context, LIMITER)).connect(output);
    return {
      stream: output.stream,
      setGain: (value) => gain.gain.setTargetAtTime(value, context.currentTime, SMOOTHING_S),
      stop: () => source.disconnect(),
    };
  }

  private open(): AudioContext {
    if (this.context) return this.context;
    const { route } = useCallRoute.getState();
    if (route !== 'bt') {
      appLog.warn('music', 'voice boost above 100 % without headphones: possible echo', { route });
    }
    const context = new AudioContext();
    context.addEventListener('statechange', this.onReady);
    onNextTouch(() => {
      if (context.state === 'suspended') void context.resume();
    });
    this.context = context;
    return context;
  }
}
