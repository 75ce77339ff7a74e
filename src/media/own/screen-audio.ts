import { appLog } from '../../platform/log';

/** A film is quieter than the voices that talk about it. */
const SCREEN_AUDIO_GAIN = 0.7;
const SCREEN_AUDIO_WAIT_MS = 1_500;

export interface ScreenAudioMix {
  track: MediaStreamTrack;
  close(): void;
}

/** One track of the microphone and what the computer plays; null where no sound graph runs. */
export async function mixScreenAudio(
  microphone: MediaStreamTrack,
  system: MediaStreamTrack,
  createContext = () => new AudioContext(),
  waitMs = SCREEN_AUDIO_WAIT_MS,
): Promise<ScreenAudioMix | null> {
  let context: AudioContext | undefined;
  try {
    context = createContext();
    const output = context.createMediaStreamDestination();
    const gain = new GainNode(context, { gain: SCREEN_AUDIO_GAIN });
    context.createMediaStreamSource(new MediaStream([microphone])).connect(output);
    context
      .createMediaStreamSource(new MediaStream([system]))
      .connect(gain)
      .connect(output);
    const [track] = output.stream.getAudioTracks();
    if (track && (await isRunning(context, waitMs))) {
      const close = () => {
        track.stop();
        void context?.close();
      };
      return { track, close };
    }
    appLog.warn('webrtc', 'screen audio mix: AudioContext not running', context.state);
  } catch (error) {
    appLog.warn('webrtc', 'screen audio mix failed', error);
  }
  void context?.close();
  return null;
}

async function isRunning(context: AudioContext, waitMs: number): Promise<boolean> {
  if (context.state !== 'running') {
    const late = new Promise((resolve) => setTimeout(resolve, waitMs));
    await Promise.race([context.resume().catch(() => {}), late]);
  }
  return context.state === 'running';
}
