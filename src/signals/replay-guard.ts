const MAX_ENTRIES = 2048;
/**
 * Longer than a sealed text stays valid, however far the clocks are apart. Only of a call one may
 * come later again, and each call is noted once.
 */
const KEPT_MS = 10 * 60_000;

/** Remembers what has been accepted, because a sealed text opens as often as it is sent. */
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
