import type { BareJid } from '../common/jid';

const MOST_WRONG = 5;
const LOCKS_MS = [30_000, 120_000, 600_000];
/** Of all people together. */
const MOST_WRONG_OF_ALL = 20;
const LOCK_OF_ALL_MS = 600_000;
const FORGOTTEN_MS = 3_600_000;
const MOST_PEOPLE = 256;

interface Attempts {
  wrong: number;
  locks: number;
  lockedUntil: number;
  lastAt: number;
}

export type PinLock = { ms: number; isForAll: boolean };

/** Keeps PINs from being guessed. The clock must only run on: one that is set would open the locks. */
export function createPinThrottle(now = () => performance.now()) {
  /** Whoever tried last stands last. */
  const people = new Map<BareJid, Attempts>();
  let wrongOfAll: number[] = [];
  let allLockedUntil = Number.NEGATIVE_INFINITY;

  function forgetOld(): void {
    for (const [person, { lastAt, lockedUntil }] of people) {
      const isOld = now() - Math.max(lastAt, lockedUntil) > FORGOTTEN_MS;
      if (isOld || people.size >= MOST_PEOPLE) people.delete(person);
    }
  }

  return {
    /** How long this person's PIN isn't looked at; 0 when it is. */
    wait(person: BareJid): number {
      const lockedUntil = people.get(person)?.lockedUntil ?? 0;
      return Math.max(0, lockedUntil - now(), allLockedUntil - now());
    },

    /** Notes a wrong PIN; gives the lock that follows, if one does. */
    fail(person: BareJid): PinLock | null {
      const time = now();
      forgetOld();
      const attempts = people.get(person) ?? { wrong: 0, locks: 0, lockedUntil: 0, lastAt: 0 };
      attempts.wrong += 1;
      attempts.lastAt = time;
      people.delete(person);
      people.set(person, attempts);
      let lock: PinLock | null = null;
      if (attempts.wrong >= MOST_WRONG) {
        const ms = LOCKS_MS[attempts.locks] ?? LOCK_OF_ALL_MS;
        Object.assign(attempts, { wrong: 0, locks: attempts.locks + 1, lockedUntil: time + ms });
        lock = { ms, isForAll: false };
      }
      wrongOfAll = [...wrongOfAll.filter((at) => time - at < LOCK_OF_ALL_MS), time];
      if (wrongOfAll.length < MOST_WRONG_OF_ALL) return lock;
      wrongOfAll = [];
      allLockedUntil = time + LOCK_OF_ALL_MS;
      return { ms: LOCK_OF_ALL_MS, isForAll: true };
    },

    /** The PIN was right. */
    pass(person: BareJid): void {
      people.delete(person);
    },
  };
}
