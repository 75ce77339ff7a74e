const MAX_ENTRIES = 2048;
/**
 * Longer than a sealed text stays valid, however far the clocks are apart. What comes again later, or
 * when the server tells another time, is known by its kept key.
 */
const KEPT_MS = 10 * 60_000;

/** Remembers what has been accepted, because copies that come together all open. */
export function createReplayGuard(now: () => number) {
  /** By sender, the oldest first: whoever says too much silences nobody else. */
  const accepted = new Map<string, Map<string, number>>();

  function forgetOld(): void {
    for (const [sender, nonces] of accepted) {
      for (const [nonce, time] of nonces) {
        if (now() - time <= KEPT_MS) break;
        nonces.delete(nonce);
      }
      if (nonces.size === 0) accepted.delete(sender);
    }
  }

  return {
    /** False the second time, and when the sender has no room for one more. */
    accept(sender: string, nonce: string): boolean {
      forgetOld();
      const nonces = accepted.get(sender) ?? new Map<string, number>();
      if (nonces.has(nonce) || nonces.size >= MAX_ENTRIES) return false;
      accepted.set(sender, nonces.set(nonce, now()));
      return true;
    },
  };
}
