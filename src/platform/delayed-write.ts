/** A write that waits, so that a burst of changes costs one write. */
export interface DelayedWrite {
  /** Writes after the delay, counted from the first change that waits. */
  soon(): void;
  /** Writes after the delay, counted from the last change. */
  afterLast(): void;
  /** Writes at once. */
  now(): void;
}

const waiting = new Set<() => void>();

export function createDelayedWrite(write: () => void, delayMs: number): DelayedWrite {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function now(): void {
    clearTimeout(timer);
    timer = undefined;
    waiting.delete(now);
    write();
  }

  function start(): void {
    clearTimeout(timer);
    timer = setTimeout(now, delayMs);
    waiting.add(now);
  }

  return {
    now,
    soon() {
      if (timer === undefined) start();
    },
    afterLast: start,
  };
}

/** Writes at once all that is waiting, because the page may end. */
export function flushDelayedWrites(): void {
  for (const write of [...waiting]) write();
}

addEventListener('pagehide', flushDelayedWrites);
// A phone may end a page that nobody sees, and tells it nothing.
document.addEventListener('visibilitychange', () => {
  if (document.hidden) flushDelayedWrites();
});
