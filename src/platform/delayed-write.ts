/** A write that waits, so that a burst of changes costs one write. */
export interface DelayedWrite {
  /** Writes after the delay, counted from the first change that waits. */
  soon(): void;
  /** Writes after the delay, counted from the last change. */
  afterLast(): void;
  /** Writes at once. */
  now(): void;
  /** Writes at once what is waiting, if anything is. */
  flush(): void;
}

export function createDelayedWrite(write: () => void, delayMs: number): DelayedWrite {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function now(): void {
    clearTimeout(timer);
    timer = undefined;
    write();
  }

  return {
    now,
    soon() {
      timer ??= setTimeout(now, delayMs);
    },
    afterLast() {
      clearTimeout(timer);
      timer = setTimeout(now, delayMs);
    },
    flush() {
      if (timer !== undefined) now();
    },
  };
}
