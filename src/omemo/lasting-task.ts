import { growingPauseMs } from '../common/retry-delay';
import { appLog } from '../platform/log';

const LONGEST_PAUSE_MS = 5 * 60_000;

interface Task {
  name: string;
  /** The first pause; each failure doubles it. */
  pauseMs: number;
  isOnline(): boolean;
  /** False, or a failure, when it has to be done again. */
  run(): Promise<boolean>;
}

/** Something that has to be done a little later, once, however often it fails or the line breaks. */
export function createLastingTask({ name, pauseMs, isOnline, run }: Task) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDue = false;

  function attemptLater(failures = 0): void {
    const pauses = { firstMs: pauseMs, longestMs: LONGEST_PAUSE_MS };
    clearTimeout(timer);
    timer = setTimeout(attempt, growingPauseMs(pauses, failures + 1), failures);
  }

  async function attempt(failures: number): Promise<void> {
    if (!isOnline()) return;
    isDue = false;
    const isDone = await run().catch((error) => {
      appLog.warn('omemo', `${name} failed`, error);
      return false;
    });
    // Whoever has asked meanwhile has set the timer again.
    if (isDone || isDue) return;
    isDue = true;
    attemptLater(failures + 1);
  }

  return {
    request(): void {
      if (isDue) return;
      isDue = true;
      attemptLater();
    },

    /** The line is back. */
    resume(): void {
      if (isDue) attemptLater();
    },

    cancel(): void {
      isDue = false;
      clearTimeout(timer);
    },
  };
}
