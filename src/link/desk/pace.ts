/** A line that takes nothing for so long has lost something. */
const STALL_MS = 150;
/** One that takes nothing for longer isn't slow but broken, and that says nothing about its pace. */
const MOST_STALL_MS = 1_000;
/** After fewer parts nobody knows how fast the line is. */
const LEAST_PARTS = 25;
/** So much shorter a gap is after each second in which the line has taken everything. */
const HURRY = 0.93;
/** After a pause, which timers of hidden windows are, so much may be made up for. */
const MOST_LATE_MS = 1_000;

/**
 * A slow line loses what comes too fast, and a click then waits until all of that has come once more.
 * So a file keeps to the pace at which the line has taken it until it last stood still.
 */
export function createPace() {
  let gapMs = 0;
  let dueAt = 0;
  let since = performance.now();
  let lastAt = since;
  let parts = 0;

  /** `waitedMs`: how long the line has kept the next part waiting. Resolves when that may go. */
  return async function keepPace(waitedMs: number): Promise<void> {
    const now = performance.now();
    parts += 1;
    if (waitedMs > STALL_MS) {
      since += Math.max(0, waitedMs - MOST_STALL_MS);
      if (parts >= LEAST_PARTS) {
        gapMs = (now - since) / parts;
        since = now;
        parts = 0;
      }
      // What it couldn't take meanwhile must not come all at once.
      dueAt = now;
    } else {
      gapMs *= HURRY ** ((now - lastAt) / 1_000);
    }
    lastAt = now;
    dueAt = Math.max(dueAt + gapMs, now - MOST_LATE_MS);
    // Timers are no more exact than this.
    if (dueAt - now > 4) await new Promise((resolve) => setTimeout(resolve, dueAt - now));
  };
}
