import { appLog } from '../../platform/log';

/** So often the recorder hands over what it has, so that little is lost when it breaks off. */
const SLICE_MS = 200;

interface RecordingOptions extends MediaRecorderOptions {
  /** Ends the recording, and nothing is left of it. */
  signal: AbortSignal;
  /** The first of these types that the browser can write is taken, else its own choice. */
  types: readonly string[];
  /** It has ended by itself, as when a device is gone. What was recorded can still be had. */
  onBreak: () => void;
}

export interface Recording {
  pause(): void;
  resume(): void;
  /** Ends it and gives what was recorded, which may be nothing. Fails when its signal has ended. */
  finish(): Promise<Blob>;
}

/** What is being recorded now, or rests. */
const recorders = new Set<MediaRecorder>();
const listeners = new Set<() => void>();

/** Whether what is said now is meant for somebody else than those whom the user is talking with. */
export function isRecording(): boolean {
  return [...recorders].some(({ state }) => state === 'recording');
}

/** Calls back whenever that may have changed, until the signal. */
export function onRecording(listener: () => void, signal: AbortSignal): void {
  listeners.add(listener);
  signal.addEventListener('abort', () => listeners.delete(listener));
}

/**
 * Opens camera or microphone for as long as somebody wants them: the signal closes them, also when
 * it comes while the user is still being asked.
 */
export async function openDevices(
  constraints: MediaStreamConstraints,
  signal: AbortSignal,
): Promise<MediaStream> {
  signal.throwIfAborted();
  const stream = await navigator.mediaDevices.getUserMedia(constraints);
  const close = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  if (signal.aborted) close();
  signal.throwIfAborted();
  signal.addEventListener('abort', close, { once: true });
  return stream;
}

/** Ends everything that is being recorded, as for a call. What there is of it can still be had. */
export function breakRecordings(): void {
  for (const { stream } of recorders) for (const track of stream.getTracks()) track.stop();
}

/** Begins to record a stream of `openDevices`. Its tracks may not be exchanged meanwhile. */
export function startRecording(
  stream: MediaStream,
  { signal, types, onBreak, ...quality }: RecordingOptions,
): Recording {
  const mimeType = types.find((type) => MediaRecorder.isTypeSupported(type)) ?? '';
  const recorder = new MediaRecorder(stream, { ...quality, mimeType });
  const chunks: Blob[] = [];
  let isWanted = true;

  const stopped = new Promise<void>((resolve) => {
    recorder.addEventListener('stop', () => {
      recorders.delete(recorder);
      tellListeners();
      resolve();
      if (isWanted && !signal.aborted) onBreak();
    });
  });
  recorder.addEventListener('dataavailable', ({ data }) => {
    if (data.size > 0 && !signal.aborted) chunks.push(data);
  });
  recorder.addEventListener('error', (event) => {
    appLog.warn('media', 'recorder error', 'error' in event ? event.error : undefined);
  });
  signal.addEventListener('abort', () => {
    chunks.length = 0;
    if (recorder.state !== 'inactive') recorder.stop();
  });
  recorder.start(SLICE_MS);
  recorders.add(recorder);
  tellListeners();

  return {
    pause() {
      if (recorder.state === 'recording') recorder.pause();
      tellListeners();
    },
    resume() {
      if (recorder.state === 'paused') recorder.resume();
      tellListeners();
    },
    async finish() {
      isWanted = false;
      if (recorder.state !== 'inactive') recorder.stop();
      await stopped;
      signal.throwIfAborted();
      const [type] = (recorder.mimeType || mimeType).split(';');
      return new Blob(chunks, { type });
    },
  };
}

function tellListeners(): void {
  for (const listener of listeners) listener();
}
