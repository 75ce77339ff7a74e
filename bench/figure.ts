import { it } from 'vitest';

export interface Figure {
  name: string;
  value: number;
  unit: string;
  baseline: number;
  /** null where the job can cost nothing that could be measured. */
  ratio: number | null;
}

declare module 'vitest' {
  interface TaskMeta {
    figure?: Figure;
  }
}

interface Measured {
  unit?: string;
  rounds?: number;
  /** One measurement of what we built. */
  value(): number | Promise<number>;
  /** One measurement of what it is held against: the least that the job can cost here and now. */
  baseline(): number | Promise<number>;
}

const LIMIT_MS = 5 * 60_000;

/**
 * Declares a figure for `npm run bench`. Value and baseline are measured in turns, so that a busy
 * machine slows both, and the median of each counts.
 */
export function figure(name: string, measured: Measured): void {
  const { unit = 'ms', rounds = 5 } = measured;
  it(name, { timeout: LIMIT_MS }, async ({ task }) => {
    const values: number[] = [];
    const baselines: number[] = [];
    for (let round = 0; round < rounds; round++) {
      baselines.push(await measured.baseline());
      values.push(await measured.value());
    }
    const [value, baseline] = [median(values), median(baselines)];
    const ratio = baseline === 0 ? null : value / baseline;
    task.meta.figure = { name, value, unit, baseline, ratio };
  });
}

/** How many milliseconds this takes. */
export async function timed(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)] ?? Number.NaN;
}
