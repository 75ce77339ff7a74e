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

  /** `onChange` tells that it can do so now, or no longer. */
  constructor(
    life: AbortSignal,
    private readonly onChange: () => void,
  ) {
    life.addEventListener('abort', () => void this.context?.close());
  }

  /** Browsers may wait until the user has touched the page, and the system may stop it later. */
  isRunning(): boolean {
    return this.open().state === 'running';
  }

  amplify(voice: MediaStream): LouderVoice {
    const context = this.open();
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
    const wake = () => {
      if (context.state === 'suspended') void context.resume();
    };
    onNextTouch(wake);
    context.addEventListener('statechange', () => {
      if (context.state === 'suspended') onNextTouch(wake);
      this.onChange();
    });
    this.context = context;
    return context;
  }
}
