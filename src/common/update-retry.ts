import { updaterRetryDelayMs } from './retry-delay';

const WAKE_UP_SPREAD_MS = 5_000;

interface RetryOptions {
  check: () => unknown;
  /** Calls back when the network returns, until the returned function is called. */
  watchNetwork: (onReturn: () => void) => () => void;
  log: (text: string) => void;
}

/** At most one check that is still to come after a failure. It comes sooner with the network. */
export function createUpdateRetry({ check, watchNetwork, log }: RetryOptions) {
  let attempts = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let dueAt = 0;
  let unwatchNetwork = () => {};

  function arm(delayMs: number): void {
    clearTimeout(timer);
    dueAt = Date.now() + delayMs;
    timer = setTimeout(() => {
      cancel();
      check();
    }, delayMs);
  }

  function cancel(): void {
    clearTimeout(timer);
    timer = undefined;
    unwatchNetwork();
    unwatchNetwork = () => {};
  }

  /** In a moment, so that not all devices come together. */
  function checkSoon(reason: string): void {
    log(`${reason} – повтор сейчас`);
    arm(Math.random() * WAKE_UP_SPREAD_MS);
  }

  /** Answers whether a check is still to come. */
  function hurry(reason: string): boolean {
    if (!timer) return false;
    checkSoon(reason);
    return true;
  }

  return {
    cancel,
    checkSoon,
    hurry,

    /** Answers in how many minutes it comes. */
    schedule(): number {
      if (!timer) {
        const delayMs = updaterRetryDelayMs(attempts);
        attempts += 1;
        log(`повтор через ${Math.round(delayMs / 1000)} с`);
        arm(delayMs);
        unwatchNetwork = watchNetwork(() => hurry('сеть вернулась'));
      }
      return Math.max(1, Math.round((dueAt - Date.now()) / 60_000));
    },

    /** What failed has succeeded: the next failure is a first one again. */
    end(): void {
      cancel();
      attempts = 0;
    },
  };
}
