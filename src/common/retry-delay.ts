const UPDATER_RETRY_MS = [1, 2, 5, 10, 30].map((minutes) => minutes * 60_000);

/** How long an updater waits after its failures, so that not all devices come back together. */
export function updaterRetryDelayMs(attempts: number, random = Math.random): number {
  const last = UPDATER_RETRY_MS.length - 1;
  const step = UPDATER_RETRY_MS[Math.min(Math.max(Math.floor(attempts) || 0, 0), last)] ?? 0;
  return step + Math.floor(random() * step * 0.2);
}
