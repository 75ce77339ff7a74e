import { registerCallSink } from '../../calls/audio/call-audio';
import { OwnSide } from '../../media/own/side';
import type { LogStep } from '../../media/peer/report';
import { useSettings } from '../../platform/settings';

interface VoiceOptions {
  life: AbortSignal;
  log: LogStep;
  /** null for silence. */
  send(track: MediaStreamTrack | null): Promise<unknown>;
  onMicrophone(isOn: boolean): void;
}

/** The user's voice, whose microphone is open only while it is on. */
export class DeskVoice {
  private microphone: AbortController | null = null;

  constructor(private readonly options: VoiceOptions) {}

  /** Fails when there is no microphone, or none may be used. */
  async turn(isOn: boolean): Promise<void> {
    const { life, log, send, onMicrophone } = this.options;
    if (!isOn) {
      this.microphone?.abort();
      this.microphone = null;
      await send(null);
      onMicrophone(false);
      return;
    }
    if (this.microphone) return;
    const microphone = new AbortController();
    this.microphone = microphone;
    const own = new OwnSide({
      life: AbortSignal.any([life, microphone.signal]),
      log,
      sendSound: send,
      sendVideo: async () => {},
      onMicrophone: (isOpen) => {
        if (isOpen) onMicrophone(true);
        else void this.turn(false);
      },
      onStream: () => {},
      onVideo: () => {},
    });
    try {
      await own.openMicrophone();
    } catch (error) {
      if (this.microphone === microphone) this.microphone = null;
      if (!microphone.signal.aborted) throw error;
    }
  }
}

/** Each stream tells of every track that joins it. */
const played = new WeakSet<MediaStream>();

/** Lets the other side be heard, whatever is on the screen. */
export function playVoice(stream: MediaStream, life: AbortSignal): void {
  if (played.has(stream)) return;
  played.add(stream);
  const player = new Audio();
  player.srcObject = stream;
  const follow = () => {
    player.volume = useSettings.getState().callVolume / 100;
  };
  follow();
  const stops = [useSettings.subscribe(follow), registerCallSink(player)];
  // Refused until the user has touched the page; whoever accepts has.
  player.play().catch(() => {});
  life.addEventListener('abort', () => {
    for (const stop of stops) stop();
    player.srcObject = null;
  });
}
