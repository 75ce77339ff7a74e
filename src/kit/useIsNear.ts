import { type RefObject, useEffect, useState } from 'react';

/** From the edge of the view to the files that are fetched before they are seen. */
const NEAR_PX = 350;

/** Whether an element of the conversation is in view, or will be in a moment. */
export function useIsNear(elementRef: RefObject<HTMLElement | null>): boolean {
  const [isNear, setNear] = useState(false);
  useEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const observer = new IntersectionObserver(
      (entries) => setNear(entries.at(-1)?.isIntersecting ?? false),
      // A margin counts only around the box that scrolls.
      { root: element.closest('[role="log"]'), rootMargin: `${NEAR_PX}px 0px` },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [elementRef]);
  return isNear;
}
