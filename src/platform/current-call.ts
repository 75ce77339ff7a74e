/** All that is going on. */
const calls = new Set<AbortSignal>();
const listeners = new Set<() => void>();

/** For those who only want to know whether the user is talking to somebody, whatever carries it. */
export const currentCall = {
  /** Whoever connects people says when that begins, and when it is over. */
  begin(life: AbortSignal): void {
    if (life.aborted) return;
    calls.add(life);
    life.addEventListener('abort', () => {
      calls.delete(life);
      tell();
    });
    tell();
  },

  isPresent: (): boolean => calls.size > 0,

  /** Calls back whenever something begins or is over; gives the end of that. */
  onChange(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};

function tell(): void {
  for (const listener of listeners) listener();
}
