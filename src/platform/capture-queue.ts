let last: Promise<unknown> = Promise.resolve();

/**
 * Runs every display capture of the page one after another. The host grants the next capture the
 * source that was prepared last, so two captures at once could get each other's screen.
 */
export function queueDisplayCapture<Result>(task: () => Promise<Result>): Promise<Result> {
  const outcome = last.then(task);
  last = outcome.catch(() => undefined);
  return outcome;
}
