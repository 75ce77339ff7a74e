import type { PointerEvent } from 'react';
import type { NoteCamera } from './note-camera';

const DECIDED_PX = 24;
const SWIPE_PX = 60;
/** So far up leads from the least zoom to the most. */
const WHOLE_ZOOM_PX = 220;

interface Point {
  x: number;
  y: number;
}

/**
 * What fingers do on the picture of a camera: two of them or one that goes up zoom, one that goes
 * sideways changes the camera or mirrors it.
 */
export function createStageGestures(camera: NoteCamera) {
  const pointers = new Map<number, Point>();
  let start: (Point & { zoom: number; distance: number }) | null = null;
  let direction: 'horizontal' | 'vertical' | null = null;

  const zoomNow = () => camera.use.getState().zoom;
  const distance = () => {
    const [one, other] = [...pointers.values()];
    return one && other ? Math.hypot(one.x - other.x, one.y - other.y) : 0;
  };

  function begin(): void {
    const [first] = pointers.values();
    start = first ? { ...first, zoom: zoomNow()?.value ?? 1, distance: distance() } : null;
  }

  function end({ pointerId }: PointerEvent): void {
    pointers.delete(pointerId);
    begin();
    if (pointers.size === 0) direction = null;
  }

  return {
    onPointerDown(event: PointerEvent<HTMLElement>): void {
      event.currentTarget.setPointerCapture(event.pointerId);
      pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
      begin();
      // Two fingers never swipe, nor does the one that stays.
      if (pointers.size > 1) direction = 'vertical';
    },

    onPointerMove({ pointerId, clientX: x, clientY: y }: PointerEvent): void {
      const zoom = zoomNow();
      if (!start || !pointers.has(pointerId)) return;
      pointers.set(pointerId, { x, y });
      if (pointers.size > 1) {
        if (start.distance > 0) camera.setZoom((start.zoom * distance()) / start.distance);
        return;
      }
      const [dx, dy] = [Math.abs(x - start.x), Math.abs(y - start.y)];
      if (!direction && Math.max(dx, dy) > DECIDED_PX) {
        direction = dx > dy ? 'horizontal' : 'vertical';
      }
      if (direction !== 'vertical' || !zoom) return;
      camera.setZoom(start.zoom + ((start.y - y) / WHOLE_ZOOM_PX) * (zoom.max - zoom.min));
    },

    onPointerUp(event: PointerEvent): void {
      const dx = start ? event.clientX - start.x : 0;
      if (direction === 'horizontal' && dx < -SWIPE_PX) void camera.flip();
      if (direction === 'horizontal' && dx > SWIPE_PX) camera.mirror();
      end(event);
    },

    onPointerCancel: end,
  };
}
