import { type TouchEvent, useRef } from 'react';
import { useSession } from '../../chats/store';
import { hapticLight } from '../../platform/haptics';

const EDGE_PX = 24;
const DISTANCE_PX = 60;
/** A swipe is this many times as wide as high. */
const FLATNESS = 1.5;

/** Closes the open chat when a finger moves in from the left edge. */
export function useEdgeSwipe() {
  const start = useRef<{ x: number; y: number } | null>(null);
  return {
    onTouchStart({ currentTarget, touches }: TouchEvent) {
      const touch = touches[0];
      const left = currentTarget.getBoundingClientRect().left;
      const isAtEdge = touch && touch.clientX - left < EDGE_PX;
      start.current = isAtEdge ? { x: touch.clientX, y: touch.clientY } : null;
    },
    onTouchMove({ touches }: TouchEvent) {
      const touch = touches[0];
      const { activeJid, setActive } = useSession.getState();
      if (!start.current || !touch || !activeJid) return;
      const right = touch.clientX - start.current.x;
      const vertical = Math.abs(touch.clientY - start.current.y);
      if (right <= DISTANCE_PX || right <= FLATNESS * vertical) return;
      start.current = null;
      hapticLight();
      setActive(null);
    },
  };
}
