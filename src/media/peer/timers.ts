export interface Timers {
  /** Instead of an earlier one of this name. */
  start(name: string, delayMs: number, action: () => void): void;
  stop(name: string): void;
  isRunning(name: string): boolean;
}

/** Timers that end with what they belong to. */
export function createTimers(life: AbortSignal): Timers {
  const running = new Map<string, ReturnType<typeof setTimeout>>();
  life.addEventListener('abort', () => {
    for (const timer of running.values()) clearTimeout(timer);
  });
  function stop(name: string): void {
    clearTimeout(running.get(name));
    running.delete(name);
  }
  return {
    start(name, delayMs, action) {
      stop(name);
      if (life.aborted) return;
      const end = () => {
        running.delete(name);
        action();
      };
      running.set(name, setTimeout(end, delayMs));
    },
    stop,
    isRunning: (name) => running.has(name),
  };
}
