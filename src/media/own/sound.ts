import { appLog } from '../../platform/log';
import { mixScreenAudio, type ScreenAudioMix } from './screen-audio';

interface OwnSoundOptions {
  /** Ends what the computer plays for the other side. */
  life: AbortSignal;
  send(track: MediaStreamTrack): Promise<unknown>;
}

/** What one side of a call is heard with: its microphone, and beside a film also the film. */
export class OwnSound {
  private microphone: MediaStreamTrack | null = null;
  private computer: MediaStreamTrack | null = null;
  private mix: ScreenAudioMix | null = null;
  private changes = Promise.resolve();

  constructor(private readonly options: OwnSoundOptions) {
    options.life.addEventListener('abort', () => {
      this.computer?.stop();
      this.mix?.close();
    });
  }

  /** What is sent now. */
  get track(): MediaStreamTrack | null {
    return this.mix?.track ?? this.microphone;
  }

  /** Whoever opened it goes on muting and ending it. */
  setMicrophone(track: MediaStreamTrack): Promise<void> {
    this.microphone = track;
    return this.follow();
  }

  /** From now on this is its own; null ends it. */
  setComputer(track: MediaStreamTrack | null): Promise<void> {
    if (track === this.computer) return this.changes;
    this.computer?.stop();
    this.computer = track;
    track?.addEventListener('ended', () => {
      if (this.computer === track) void this.setComputer(null);
    });
    return this.follow();
  }

  /** One after another: a mix takes a moment, and the newest state has to win. */
  private follow(): Promise<void> {
    this.changes = this.changes
      .then(() => this.send())
      .catch((error) => appLog.warn('webrtc', 'own sound not replaced', error));
    return this.changes;
  }

  private async send(): Promise<void> {
    const { life, send } = this.options;
    const { microphone, computer } = this;
    if (!microphone || life.aborted) return;
    const mix = computer && (await mixScreenAudio(microphone, computer));
    if (life.aborted) {
      mix?.close();
      return;
    }
    // The voice matters more.
    if (computer && !mix) void this.setComputer(null);
    const before = this.mix;
    this.mix = mix;
    try {
      await send(mix?.track ?? microphone);
    } finally {
      before?.close();
    }
  }
}
