import { type PointerEvent, useEffect, useRef, useState, type WheelEvent } from 'react';

const MOST = 5;
const WHEEL_FACTOR = 1.15;
const TAP_ZOOM = 2;
/** Less than this is a trembling hand. */
const MOVED_PX = 4;
const DOUBLE_TAP_MS = 300;

interface Point {
  x: number;
  y: number;
}

const CENTRE: Point = { x: 0, y: 0 };

/**
 * Zoom and position of a picture under wheel, mouse and fingers. Two taps zoom in and out; a single
 * one, on a picture that is not enlarged, puts it away.
 */
export function useZoom(onPutAway: () => void) {
  const [view, setView] = useState({ zoom: 1, offset: CENTRE });
  const pointers = useRef(new Map<number, Point>());
  const pinch = useRef<{ distance: number; zoom: number } | null>(null);
  const start = useRef<{ at: Point; offset: Point }>({ at: CENTRE, offset: CENTRE });
  const hasMoved = useRef(false);
  const firstTap = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(firstTap.current), []);

  function zoomTo(change: (zoom: number) => number): void {
    setView((before) => {
      const zoom = Math.min(MOST, Math.max(1, change(before.zoom)));
      return { zoom, offset: zoom === 1 ? CENTRE : before.offset };
    });
  }

  function distance(): number {
    const [a = CENTRE, b = CENTRE] = pointers.current.values();
    return Math.hypot(a.x - b.x, a.y - b.y);
  }

  /** Nobody can tell a single tap from the first of two before the time for the second is over. */
  function tap(): void {
    if (firstTap.current !== undefined) {
      clearTimeout(firstTap.current);
      firstTap.current = undefined;
      zoomTo((zoom) => (zoom > 1 ? 1 : TAP_ZOOM));
      return;
    }
    const putsAway = view.zoom === 1;
    firstTap.current = setTimeout(() => {
      firstTap.current = undefined;
      if (putsAway) onPutAway();
    }, DOUBLE_TAP_MS);
  }

  function release(event: PointerEvent): void {
    const wasDown = pointers.current.delete(event.pointerId);
    pinch.current = null;
    if (wasDown && event.type === 'pointerup' && pointers.current.size === 0 && !hasMoved.current) {
      tap();
    }
  }

  return {
    ...view,
    reset: () => zoomTo(() => 1),
    gestures: {
      onWheel: ({ deltaY }: WheelEvent) =>
        zoomTo((zoom) => (deltaY < 0 ? zoom * WHEEL_FACTOR : zoom / WHEEL_FACTOR)),
      onPointerDown(event: PointerEvent<HTMLElement>) {
        event.currentTarget.setPointerCapture(event.pointerId);
        const at = pointOf(event);
        if (pointers.current.size === 0) hasMoved.current = false;
        pointers.current.set(event.pointerId, at);
        start.current = { at, offset: view.offset };
        if (pointers.current.size === 2) pinch.current = { distance: distance(), zoom: view.zoom };
      },
      onPointerMove(event: PointerEvent) {
        if (!pointers.current.has(event.pointerId)) return;
        const at = pointOf(event);
        pointers.current.set(event.pointerId, at);
        const pinched = pinch.current;
        if (pinched) {
          hasMoved.current = true;
          if (pinched.distance > 0) zoomTo(() => pinched.zoom * (distance() / pinched.distance));
          return;
        }
        const { at: from, offset } = start.current;
        const [dx, dy] = [at.x - from.x, at.y - from.y];
        if (Math.hypot(dx, dy) > MOVED_PX) hasMoved.current = true;
        setView((before) =>
          before.zoom > 1 ? { ...before, offset: { x: offset.x + dx, y: offset.y + dy } } : before,
        );
      },
      onPointerUp: release,
      onPointerCancel: release,
    },
  };
}

function pointOf({ clientX, clientY }: PointerEvent): Point {
  return { x: clientX, y: clientY };
}
