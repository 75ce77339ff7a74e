/** So long may a piece of work keep the page from everything else. */
const WORK_MS = 8;

/** Unlike a timer it isn't slowed down in a hidden window. */
export function nextTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}

/**
 * For long work in small steps: awaited after each of them, it lets the page do something else
 * whenever that has waited long enough.
 */
export function createBreaks(): () => Promise<void> {
  let startedAt = performance.now();
  return async () => {
    if (performance.now() - startedAt < WORK_MS) return;
    await nextTask();
    startedAt = performance.now();
  };
}
