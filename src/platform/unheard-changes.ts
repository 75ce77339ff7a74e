import { mergeChanges } from '../common/record';

/** By then every other tab has heard of a change. */
const HEARD_AFTER_MS = 1_000;

interface Change {
  before: unknown;
  after: unknown;
  at: number;
}

/**
 * This tab's last changes of a record. Another tab that hasn't heard of them yet may store its own
 * record over them.
 */
export function createUnheardChanges() {
  let changes: Change[] = [];
  const isFresh = ({ at }: Change) => Date.now() - at < HEARD_AFTER_MS;

  return {
    note(before: unknown, after: unknown): void {
      changes = [...changes.filter(isFresh), { before, after, at: Date.now() }];
    },

    /** What another tab has stored, with the changes that it lacks; null when it lacks none. */
    addTo<Stored>(stored: Stored): Stored | null {
      const merged = changes
        .filter(isFresh)
        .reduce<unknown>(
          (theirs, { before, after }) => mergeChanges(before, after, theirs),
          stored,
        );
      if (merged === stored || JSON.stringify(merged) === JSON.stringify(stored)) return null;
      // Once: two tabs that mean it differently must not go on for ever.
      changes = [];
      return merged as Stored;
    },
  };
}
