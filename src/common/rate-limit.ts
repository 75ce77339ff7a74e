/** With `now` among the moments that still count, or null when there have been too many. */
export function rateLimit(
  stamps: readonly number[],
  now: number,
  windowMs: number,
  max: number,
): readonly number[] | null {
  const kept = stamps.filter((stamp) => stamp <= now && now - stamp < windowMs);
  return kept.length < max ? [...kept, now] : null;
}
