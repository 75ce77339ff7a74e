import { setImmediate } from 'node:timers/promises';

const LONGEST_TURN_MS = 3;

/**
 * Cuts long work into turns of the event thread, so that the window never waits for it:
 * `if (pauses.due()) await pauses.take();` at every small step.
 */
export function createPauses() {
  let turnStart = performance.now();
  return {
    due: () => performance.now() - turnStart > LONGEST_TURN_MS,
    async take(): Promise<void> {
      await setImmediate();
      turnStart = performance.now();
    },
  };
}
