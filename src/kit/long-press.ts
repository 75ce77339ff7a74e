import type { MouseEvent, TouchEvent } from 'react';
import { hapticLight } from '../platform/haptics';

const LONG_PRESS_MS = 450;
const TOLERANCE_PX = 10;

interface Point {
  x: number;
  y: number;
}

/** Notices when a finger rests where it has come down. */
export function createLongPress() {
  let start: Point | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function end(): void {
    clearTimeout(timer);
    start = null;
  }

  return {
    start(at: Point, onRest: (at: Point) => void): void {
      end();
      start = at;
      timer = setTimeout(() => {
        hapticLight();
        onRest(at);
      }, LONG_PRESS_MS);
    },
    move({ x, y }: Point): void {
      if (start && Math.hypot(x - start.x, y - start.y) > TOLERANCE_PX) end();
    },
    end,
  };
}

/** One finger at a time asks for a menu, so this is said once for the page. */
const longPress = createLongPress();
let hasOpened = false;

/**
 * For what opens a menu about itself: on a right click or where a finger rests. Not every browser
 * tells of the finger by itself.
 */
export function menuEvents(open: (at: Point) => void) {
  return {
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      if (!hasOpened) open(pointOf(event));
    },
    onTouchStart({ touches }: TouchEvent) {
      endTouch();
      const finger = touches[0];
      if (!finger || touches.length > 1) return;
      longPress.start(pointOf(finger), (at) => {
        hasOpened = true;
        open(at);
      });
    },
    onTouchMove({ touches }: TouchEvent) {
      if (touches[0]) longPress.move(pointOf(touches[0]));
    },
    onTouchEnd(event: TouchEvent) {
      // Lifting the finger is no press, neither here nor on the menu that is under it now.
      if (hasOpened && event.cancelable) event.preventDefault();
      endTouch();
    },
    onTouchCancel: endTouch,
  };
}

export function pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
  return { x: clientX, y: clientY };
}

function endTouch(): void {
  longPress.end();
  hasOpened = false;
}
