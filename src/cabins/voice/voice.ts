import { registerCallSink } from '../../calls/audio/call-audio';
import type { Amplifier, LouderVoice } from './amplifier';
import { type Speech, watchSpeech } from './speech';

/** What is heard of one device. It plays apart from all screens, so it goes on whatever they show. */
export class Voice {
  readonly speech: Speech;
  private readonly player: Player;
  private louder: (LouderVoice & { player: Player }) | null = null;

  constructor(
    readonly stream: MediaStream,
    private readonly amplifier: Amplifier,
  ) {
    this.player = play(stream);
    this.speech = watchSpeech(stream);
  }

  /** 1 is as it comes. */
  setVolume(volume: number): void {
    // What can't be made louder is still heard as it comes.
    this.amplify(volume > 1 && this.amplifier.isRunning());
    this.louder?.setGain(volume);
    this.player.element.volume = Math.min(1, volume);
    // Browsers take a voice in only while it plays, so it goes on silently beside the louder one.
    this.player.element.muted = volume === 0 || this.louder !== null;
  }

  stop(): void {
    this.amplify(false);
    this.speech.stop();
    this.player.stop();
  }

  private amplify(isWanted: boolean): void {
    if (isWanted === (this.louder !== null)) return;
    this.louder?.player.stop();
    this.louder?.stop();
    this.louder = null;
    if (!isWanted) return;
    const louder = this.amplifier.amplify(this.stream);
    this.louder = { ...louder, player: play(louder.stream) };
  }
}

interface Player {
  element: HTMLAudioElement;
  stop(): void;
}

function play(stream: MediaStream): Player {
  const element = new Audio();
  element.srcObject = stream;
  // Refused until the user has touched the page; whoever comes in has.
  element.play().catch(() => {});
  const unregister = registerCallSink(element);
  return {
    element,
    stop() {
      unregister();
      element.pause();
      element.srcObject = null;
    },
  };
}
