import { type RefObject, useEffect, useEffectEvent } from 'react';

/** Hears of clicks outside the nearest element around `ref` that `surroundings` names. */
export function useOutsideClick(
  ref: RefObject<HTMLElement | null>,
  surroundings: string,
  onClick: () => void,
): void {
  const handle = useEffectEvent(({ target }: MouseEvent) => {
    const inside = ref.current?.closest(surroundings);
    if (!(target instanceof Node && inside?.contains(target))) onClick();
  });
  useEffect(() => {
    const controller = new AbortController();
    // Before the click does its own work, which may be to open the next one.
    const options = { capture: true, signal: controller.signal };
    document.addEventListener('click', (event) => handle(event), options);
    return () => controller.abort();
  }, []);
}
