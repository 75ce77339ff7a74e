import { hasDesktopHost } from '../../bridge/bridge';

export interface SlotOptions {
  /** Counts until the slot is there. */
  signal?: AbortSignal;
  /** Before everybody else who waits. */
  priority?: boolean;
}

let used = 0;
const waiters: (() => void)[] = [];

/** So many files are fetched at the same time. */
export function downloadSlotLimit(): number {
  return hasDesktopHost() ? 6 : 3;
}

/** How many stand before the next one that comes; null when it needn't wait. */
export function downloadsAhead(): number | null {
  return used < downloadSlotLimit() ? null : waiters.length + 1;
}

/** Whoever has got a slot gives it back with `releaseDownloadSlot`. */
export async function acquireDownloadSlot({ signal, priority }: SlotOptions): Promise<void> {
  signal?.throwIfAborted();
  if (used < downloadSlotLimit()) {
    used += 1;
    return;
  }
  await new Promise<void>((resolve, reject) => {
    const leave = () => {
      waiters.splice(waiters.indexOf(take), 1);
      reject(signal?.reason);
    };
    const take = () => {
      signal?.removeEventListener('abort', leave);
      resolve();
    };
    if (priority) waiters.unshift(take);
    else waiters.push(take);
    signal?.addEventListener('abort', leave, { once: true });
  });
}

export function releaseDownloadSlot(): void {
  const next = waiters.shift();
  if (next) next();
  else used -= 1;
}
