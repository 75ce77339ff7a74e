/**
 * What pages hold open, each thing known only to its own page and by a number. `release` ends what
 * a page has left behind.
 */
export function createPageThings<Thing>(release: (thing: Thing) => void) {
  const held = new Map<number, { page: AbortSignal; thing: Thing; onPageGone: () => void }>();
  let lastId = 0;

  function take(page: AbortSignal, id: unknown): Thing | undefined {
    const entry = held.get(id as number);
    if (entry?.page !== page) return undefined;
    held.delete(id as number);
    page.removeEventListener('abort', entry.onPageGone);
    return entry.thing;
  }

  return {
    add(page: AbortSignal, thing: Thing): number {
      const id = ++lastId;
      const onPageGone = () => {
        held.delete(id);
        release(thing);
      };
      held.set(id, { page, thing, onPageGone });
      page.addEventListener('abort', onPageGone, { once: true });
      // The page may have gone while the thing was opened.
      if (page.aborted) onPageGone();
      return id;
    },

    get(page: AbortSignal, id: unknown): Thing | undefined {
      const entry = held.get(id as number);
      return entry?.page === page ? entry.thing : undefined;
    },

    /** From now on it is the caller's to end. */
    take,
  };
}
