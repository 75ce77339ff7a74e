import { getBridge } from '../../bridge/bridge';
import { detectPlatform } from '../../platform/detect';
import { Failure, type FailureCode } from '../../platform/failure';
import { APP_SOUND_RATE } from './pcm-buffer';
import pcmPlayerUrl from './pcm-player?worker&url';

/** An old computer takes a while to begin. */
const START_LIMIT_MS = 30_000;

/** What the music program on this computer plays. */
export interface AppSoundCapture {
  readonly stream: MediaStream;
  /** Aborted at the end; the reason is a `Failure` when it has ended by itself. */
  readonly life: AbortSignal;
  stop(): void;
}

export function canCaptureComputerSound(): boolean {
  return detectPlatform() === 'desktop' && getBridge().appSoundStart !== undefined;
}

/** Resolves with the first sound, and be it silence: only then there is something to hear. */
export async function captureAppSound(): Promise<AppSoundCapture> {
  if (!canCaptureComputerSound()) throw new Failure('app_sound_unavailable');
  const end = new AbortController();
  const { signal: life } = end;
  const context = new AudioContext({ sampleRate: APP_SOUND_RATE });
  const output = context.createMediaStreamDestination();
  life.addEventListener('abort', () => {
    for (const track of output.stream.getTracks()) track.stop();
    void context.close();
    void getBridge().appSoundStop?.();
  });
  try {
    await context.audioWorklet.addModule(pcmPlayerUrl);
    const stereo = { numberOfInputs: 0, outputChannelCount: [2] };
    const player = new AudioWorkletNode(context, 'pcm-player', stereo);
    player.connect(output);
    void context.resume();
    await listen(end, (bytes) => player.port.postMessage(bytes));
  } catch (error) {
    end.abort(error);
    throw error;
  }
  return { stream: output.stream, life, stop: () => end.abort() };
}

function listen(end: AbortController, play: (bytes: Uint8Array) => void): Promise<void> {
  const { appSoundStart, onAppSoundPcm, onAppSoundEnd } = getBridge();
  return new Promise((resolve, reject) => {
    let hasBegun = false;
    const fail = (code: FailureCode) => end.abort(new Failure(code));
    const limit = setTimeout(() => fail('app_sound_not_connected'), START_LIMIT_MS);
    const stops = [
      onAppSoundPcm?.((bytes) => {
        play(bytes);
        hasBegun = true;
        clearTimeout(limit);
        resolve();
      }),
      onAppSoundEnd?.((reason) => {
        // That is said of an earlier one, which this page has ended itself.
        if (reason === 'stopped') return;
        if (reason === 'notfound') fail('app_sound_not_found');
        else fail(hasBegun ? 'app_sound_broken' : 'app_sound_not_connected');
      }),
    ];
    end.signal.addEventListener('abort', () => {
      clearTimeout(limit);
      for (const stop of stops) stop?.();
      reject(end.signal.reason);
    });
    appSoundStart?.().then(
      (isStarted) => isStarted || fail('app_sound_unavailable'),
      () => fail('app_sound_not_connected'),
    );
  });
}
