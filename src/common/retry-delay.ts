interface Pauses {
  firstMs: number;
  longestMs: number;
}

/** How long to wait after so many failures in a row: each doubles the pause. */
export function growingPauseMs({ firstMs, longestMs }: Pauses, failures: number): number {
  return Math.min(longestMs, firstMs * 2 ** (Math.max(1, failures) - 1));
}

/** The same, up to a third longer or shorter, so that not everything comes back at once. */
export function spreadPauseMs(pauses: Pauses, failures: number, random = Math.random): number {
  return Math.round(growingPauseMs(pauses, failures) * (0.7 + random() * 0.6));
}

const UPDATER_RETRY_MS = [1, 2, 5, 10, 30].map((minutes) => minutes * 60_000);

/** How long an updater waits after its failures, so that not all devices come back together. */
export function updaterRetryDelayMs(attempts: number, random = Math.random): number {
  const last = UPDATER_RETRY_MS.length - 1;
  const step = UPDATER_RETRY_MS[Math.min(Math.max(Math.floor(attempts) || 0, 0), last)] ?? 0;
  return step + Math.floor(random() * step * 0.2);
}
