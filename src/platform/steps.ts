import { appLog } from './log';

/**
 * What is to be done when something has happened, in order. Folders that tell of something keep an
 * empty list of it, and `src/app/plan.ts` fills them all.
 */
export type Steps<Args extends readonly unknown[] = []> = readonly ((...args: Args) => unknown)[];

/** Starts every step in order; resolves when all have ended, and never fails. */
export async function runSteps<Args extends readonly unknown[]>(
  steps: Steps<Args>,
  ...args: Args
): Promise<void> {
  const ends = steps.map(async (step) => step(...args));
  for (const end of await Promise.allSettled(ends)) {
    if (end.status === 'rejected') appLog.warn('app', 'step failed', end.reason);
  }
}
