const MINUTE_MS = 60_000;
const TURNS_OF_A_PERSON = 12;
const TURNS_OF_ALL = 48;
const MAX_TRIES = 3;
const TRY_PAUSE_MS = 15_000;
const TRIES_KEPT_MS = 10 * MINUTE_MS;

interface Turn {
  person: string;
  at: number;
}

/**
 * How many messages may be asked for, or sent again. What comes too early waits for its turn: left
 * out, it would be missing for a week on the other side.
 */
export function createRecoveryLimits() {
  const tries = new Map<string, { count: number; lastAt: number }>();
  let turns: readonly Turn[] = [];

  function msUntilTurn(person: string): number {
    const now = performance.now();
    turns = turns.filter(({ at }) => now - at < MINUTE_MS);
    const ownTurns = turns.filter((turn) => turn.person === person);
    const before = [ownTurns.at(-TURNS_OF_A_PERSON), turns.at(-TURNS_OF_ALL)];
    return Math.max(...before.map((turn) => (turn ? turn.at + MINUTE_MS - now : 0)));
  }

  return {
    /** Resolves when it is the message's turn; false when it has been tried too often. */
    async turn(person: string, messageId: string): Promise<boolean> {
      const key = `${person} ${messageId}`;
      for (const [other, { lastAt }] of tries) {
        if (performance.now() - lastAt > TRIES_KEPT_MS) tries.delete(other);
      }
      const { count, lastAt } = tries.get(key) ?? { count: 0, lastAt: Number.NEGATIVE_INFINITY };
      if (count >= MAX_TRIES) return false;
      const msUntilTry = () => lastAt + TRY_PAUSE_MS - performance.now();
      for (;;) {
        const waitMs = Math.max(msUntilTurn(person), msUntilTry());
        if (waitMs <= 0) break;
        await new Promise((resolve) => setTimeout(resolve, waitMs));
      }
      const now = performance.now();
      tries.set(key, { count: count + 1, lastAt: now });
      turns = [...turns, { person, at: now }];
      return true;
    },
  };
}
