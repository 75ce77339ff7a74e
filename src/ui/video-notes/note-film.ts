import { create } from 'zustand';
import { type Recording, startRecording } from '../../media/own/recording';
import { appLog } from '../../platform/log';

export const VIDEO_NOTE_MAX_SECONDS = 60;
const VIDEO_NOTE_BITRATE = 2_500_000;
const TYPES = [
  'video/webm;codecs=vp8,opus',
  'video/webm;codecs=vp9,opus',
  'video/webm',
  'video/mp4;codecs=avc1.42E01E,mp4a.40.2',
  'video/mp4',
];

const BROKEN = 'Запись прервалась. Нажмите «Отправить» – уйдёт то, что успело записаться.';
const NOTHING = 'Записать не удалось – попробуйте ещё раз.';

interface FilmState {
  /** "broken": it has ended by itself, and what there is of it can still be sent. */
  phase: 'idle' | 'recording' | 'paused' | 'broken' | 'finishing';
  /** Whole ones, without the pauses. */
  seconds: number;
  trouble: string;
}

/** The film of a video note, from its start until `deliver` gets it. */
export function createNoteFilm(deliver: (film: Blob) => void) {
  const useFilm = create<FilmState>()(() => ({ phase: 'idle', seconds: 0, trouble: '' }));
  const { getState: get, setState: set } = useFilm;
  let recording: Recording | null = null;
  let recordedMs = 0;
  let runsSince = 0;
  let nextSecond: ReturnType<typeof setTimeout> | undefined;

  function run(): void {
    runsSince = performance.now();
    nextSecond = setTimeout(tick, 1000 - (recordedMs % 1000));
  }

  function rest(): void {
    clearTimeout(nextSecond);
    recordedMs += performance.now() - runsSince;
  }

  function tick(): void {
    rest();
    // The timer may come a moment early.
    const seconds = Math.min(VIDEO_NOTE_MAX_SECONDS, Math.round(recordedMs / 1000));
    set({ seconds });
    if (seconds === VIDEO_NOTE_MAX_SECONDS) void film.finish();
    else run();
  }

  const film = {
    use: useFilm,

    /** The signal ends it, and then nothing is delivered. */
    start(stream: MediaStream, signal: AbortSignal): void {
      if (get().phase !== 'idle') return;
      const onBreak = () => {
        clearTimeout(nextSecond);
        set({ phase: 'broken', trouble: BROKEN });
      };
      const options = { signal, types: TYPES, videoBitsPerSecond: VIDEO_NOTE_BITRATE, onBreak };
      try {
        recording = startRecording(stream, options);
      } catch (error) {
        appLog.warn('media', 'poop recorder error', error);
        set({ trouble: NOTHING });
        return;
      }
      signal.addEventListener('abort', () => clearTimeout(nextSecond));
      recordedMs = 0;
      set({ phase: 'recording', seconds: 0, trouble: '' });
      run();
    },

    togglePause(): void {
      const { phase } = get();
      if (phase === 'recording') {
        recording?.pause();
        rest();
        set({ phase: 'paused' });
      } else if (phase === 'paused') {
        recording?.resume();
        run();
        set({ phase: 'recording' });
      }
    },

    async finish(): Promise<void> {
      const { phase } = get();
      if (!recording || phase === 'idle' || phase === 'finishing') return;
      clearTimeout(nextSecond);
      set({ phase: 'finishing' });
      const blob = await recording.finish().catch(() => null);
      // Nobody wants it any more.
      if (!blob) return;
      if (phase === 'broken') {
        appLog.warn('media', 'poop: рекордер мёртв, шлём собранное', { size: blob.size });
      }
      if (blob.size > 0) deliver(blob);
      else set({ phase: 'idle', trouble: NOTHING });
    },
  };
  return film;
}
