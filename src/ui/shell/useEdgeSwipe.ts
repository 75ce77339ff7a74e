import { type TouchEvent, useState } from 'react';
import { useSession } from '../../chats/store';
import { hapticLight } from '../../platform/haptics';
import { createSwipeDetector } from '../../platform/swipe';

const EDGE_PX = 24;

/** Closes the open chat when a finger moves in from the left edge. */
export function useEdgeSwipe() {
  const [swipe] = useState(() => createSwipeDetector({ onSwipe: closeChat }));
  return {
    onTouchStart({ currentTarget, touches }: TouchEvent) {
      const touch = touches[0];
      const left = currentTarget.getBoundingClientRect().left;
      if (touch && touch.clientX - left < EDGE_PX) swipe.start(touch);
    },
    onTouchMove({ touches }: TouchEvent) {
      if (touches[0]) swipe.move(touches[0]);
    },
    onTouchEnd: swipe.end,
    onTouchCancel: swipe.end,
  };
}

function closeChat(direction: 'left' | 'right'): void {
  const { activeJid, setActive } = useSession.getState();
  if (direction === 'left' || !activeJid) return;
  hapticLight();
  setActive(null);
}
