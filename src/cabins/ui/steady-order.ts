import { useEffect, useRef, useState } from 'react';

/** Longer than the second press of a double click takes. */
const STILL_MS = 1000;

/**
 * Keeps a list as it is while a hand is on it: nobody may press what has just moved under their finger.
 * Spread `events` on the list.
 */
export function useSteadyOrder<Item>(items: readonly Item[]) {
  const [order, setOrder] = useState(items);
  const [isHeld, setHeld] = useState(false);
  const release = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(release.current), []);
  if (!isHeld && order !== items) setOrder(items);
  const known = order.filter((item) => items.includes(item));
  const added = items.filter((item) => !order.includes(item));
  return {
    shown: isHeld ? [...known, ...added] : items,
    events: {
      onPointerEnter() {
        clearTimeout(release.current);
        setHeld(true);
      },
      onPointerLeave() {
        release.current = setTimeout(() => setHeld(false), STILL_MS);
      },
    },
  };
}
