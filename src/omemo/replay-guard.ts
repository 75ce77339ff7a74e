const MAX_ENTRIES = 2048;
/** Longer than a sealed text stays valid, however far the clocks are apart. */
const KEPT_MS = 10 * 60_000;

/** Remembers what one account has accepted, because a sealed text opens as often as it is sent. */
export function createReplayGuard(now: () => number) {
  const acceptedAt = new Map<string, number>();
  let owner = '';

  return {
    /** Another account has other peers: what was accepted before says nothing about them. */
    belongsTo(account: string): void {
      if (account !== owner) acceptedAt.clear();
      owner = account;
    },

    has: (sender: string, nonce: string): boolean => acceptedAt.has(`${sender}:${nonce}`),

    /** False when there is no room to remember one more, which then must not be accepted. */
    accept(sender: string, nonce: string): boolean {
      for (const [key, time] of acceptedAt) {
        if (now() - time > KEPT_MS) acceptedAt.delete(key);
      }
      if (acceptedAt.size >= MAX_ENTRIES) return false;
      acceptedAt.set(`${sender}:${nonce}`, now());
      return true;
    },
  };
}
