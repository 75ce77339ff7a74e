import { mergeChanges } from '../common/record';

/** By then every other tab has heard of a change, on a busy machine too. */
const HEARD_AFTER_MS = 3_000;
/** Two tabs that mean it differently must not go on for ever. The later one has the last word. */
const MOST_REPEATS = 3;

interface Change {
  before: unknown;
  after: unknown;
  at: number;
  repeats: number;
}

/**
 * This tab's last changes of a record. Another tab that hasn't heard of them yet may store its own
 * record over them.
 */
export function createUnheardChanges() {
  let changes: Change[] = [];

  return {
    note(before: unknown, after: unknown): void {
      changes = [...changes.filter(isUnheard), { before, after, at: Date.now(), repeats: 0 }];
    },

    /** The record is about somebody else from now on. */
    forget(): void {
      changes = [];
    },

    /** What another tab has stored, with the changes that it lacks; null when it lacks none. */
    addTo<Stored>(stored: Stored): Stored | null {
      changes = changes.filter(isUnheard);
      const merged = changes.reduce<unknown>(
        (theirs, { before, after }) => mergeChanges(before, after, theirs),
        stored,
      );
      if (merged === stored || JSON.stringify(merged) === JSON.stringify(stored)) return null;
      for (const change of changes) change.repeats += 1;
      return merged as Stored;
    },
  };
}

function isUnheard({ at, repeats }: Change): boolean {
  return Date.now() - at < HEARD_AFTER_MS && repeats < MOST_REPEATS;
}
