import { PROVERBS } from './proverbs';

/** A proverb by chance, never the one that is on show. */
export function pickProverb(previous?: string, random: () => number = Math.random): string {
  const candidates = PROVERBS.filter((proverb) => proverb !== previous);
  return candidates[Math.floor(random() * candidates.length)] ?? PROVERBS[0];
}
