import type { MouseEvent, TouchEvent } from 'react';
import { hapticLight } from '../platform/haptics';

const LONG_PRESS_MS = 450;
const TOLERANCE_PX = 10;

interface Point {
  x: number;
  y: number;
}

/** One finger at a time asks for a menu, so this is said once for the page. */
let touch: { start: Point; timer: ReturnType<typeof setTimeout>; hasOpened: boolean } | null = null;

/**
 * For what opens a menu about itself: on a right click or where a finger rests. Not every browser
 * tells of the finger by itself.
 */
export function menuEvents(open: (at: Point) => void) {
  return {
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      if (!touch?.hasOpened) open({ x: event.clientX, y: event.clientY });
    },
    onTouchStart({ touches }: TouchEvent) {
      endTouch();
      const finger = touches[0];
      if (!finger || touches.length > 1) return;
      const start = { x: finger.clientX, y: finger.clientY };
      const timer = setTimeout(() => {
        if (!touch) return;
        touch.hasOpened = true;
        hapticLight();
        open(start);
      }, LONG_PRESS_MS);
      touch = { start, timer, hasOpened: false };
    },
    onTouchMove({ touches }: TouchEvent) {
      const finger = touches[0];
      if (!touch || !finger || touch.hasOpened) return;
      const { x, y } = touch.start;
      if (Math.hypot(finger.clientX - x, finger.clientY - y) > TOLERANCE_PX) endTouch();
    },
    onTouchEnd(event: TouchEvent) {
      // Lifting the finger is no press, neither here nor on the menu that is under it now.
      if (touch?.hasOpened && event.cancelable) event.preventDefault();
      endTouch();
    },
    onTouchCancel: endTouch,
  };
}

function endTouch(): void {
  clearTimeout(touch?.timer);
  touch = null;
}
