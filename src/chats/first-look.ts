import { perAccount } from './account';
import { serverNow } from './server-clock';

/** Since when this device takes part in the account: nothing older was sealed for it. */
const firstLook = perAccount(({ record }) => record('orvanta.firstLook.v1:', readTime));

/** Notes the day, once. */
export function noteFirstLook(isFirst: boolean): void {
  // Of a device that has been here for long nobody knows the day.
  if (firstLook().read() === null) firstLook().write(isFirst ? serverNow() : 0);
}

export function isOlderThanDevice(ts: number): boolean {
  return ts < (firstLook().read() ?? 0);
}

/** Nothing from before this was missed here. Archives stamp messages with whole seconds. */
export function newsBeganAt(): number {
  return Math.max(0, (firstLook().read() ?? 0) - 1000);
}

/** When this device took over the keys of another, which may have read on until then. */
const takeover = perAccount(({ record }) => record('orvanta.takeover.v1:', readTime));

export function noteTakeover(): void {
  takeover().write(serverNow());
}

export function isOlderThanTakeover(ts: number): boolean {
  return ts < (takeover().read() ?? 0);
}

function readTime(stored: unknown): number | null {
  return typeof stored === 'number' ? stored : null;
}
