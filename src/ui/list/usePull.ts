import { type TouchEvent, useRef, useState } from 'react';
import { hapticLight } from '../../platform/haptics';

const PULL_PX = 70;

/** Calls back when a finger has pulled a list down from its top. */
export function usePull(onPull: () => void) {
  const startY = useRef<number | null>(null);
  const [isPulling, setPulling] = useState(false);

  function end() {
    startY.current = null;
    setPulling(false);
  }

  return {
    isPulling,
    onTouchStart({ currentTarget, touches }: TouchEvent) {
      startY.current = currentTarget.scrollTop <= 0 ? (touches[0]?.clientY ?? null) : null;
    },
    onTouchMove({ currentTarget, touches }: TouchEvent) {
      if (startY.current === null || currentTarget.scrollTop > 0) return;
      setPulling((touches[0]?.clientY ?? 0) - startY.current > PULL_PX);
    },
    onTouchEnd() {
      if (isPulling) {
        hapticLight();
        onPull();
      }
      end();
    },
    // The browser has taken the finger for something of its own.
    onTouchCancel: end,
  };
}
