import {
  type CSSProperties,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react';
import type { Place } from '../mercator';
import {
  type MapView,
  type Offset,
  offsetOf,
  pixelsOf,
  placeAt,
  type Size,
  tilesOf,
  zoomed,
} from '../view';
import { useTiles } from './tiles';
import './MapSurface.css';

/** More is a drag. */
const TAP_PX = 6;
/** Beyond that the pictures around the map are used up. */
const REDRAW_PX = 200;
const KEY_STEP_PX = 80;
/** A wheel without notches tells of many small turns. */
const WHEEL_PAUSE_MS = 120;
/** A smaller circle would lie under the person. */
const PIN_PX = 64;
/** By how much two fingers have to part for one step. */
const PINCH = 1.5;

export interface MapLine {
  key: string;
  places: readonly Place[];
  kind: 'way' | 'trail';
}

interface MapSurfaceProps {
  label: string;
  view: MapView;
  onView: (view: MapView) => void;
  size: Size;
  onSize: (size: Size) => void;
  /** In degrees; what stands on the map stays upright. */
  turn?: number;
  lines: readonly MapLine[];
  onTap?: (place: Place) => void;
  /** The people: put each into a `MapSpot`. */
  children: ReactNode;
}

/** A map that follows fingers, mouse, wheel and keys. */
export function MapSurface(props: MapSurfaceProps) {
  const { label, view, onView, size, onSize, turn = 0, lines, onTap, children } = props;
  const frameRef = useRef<HTMLDivElement>(null);
  const worldRef = useRef<HTMLDivElement>(null);
  const fingers = useRef(new Map<number, Offset>());
  const gesture = useRef({ start: { x: 0, y: 0 }, isDrag: false, spread: 0 });
  const tilesUrl = useTiles();

  const noteSize = useEffectEvent(onSize);
  useEffect(() => {
    const frame = frameRef.current;
    if (!frame) return;
    const observer = new ResizeObserver(() => {
      noteSize({ width: frame.clientWidth, height: frame.clientHeight });
    });
    observer.observe(frame);
    return () => observer.disconnect();
  }, []);

  /** From the middle of the map, as if it weren't turned. */
  function inMap({ x, y }: Offset): Offset {
    const angle = (-turn * Math.PI) / 180;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    return { x: x * cos - y * sin, y: x * sin + y * cos };
  }

  function pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Offset {
    const box = frameRef.current?.getBoundingClientRect() ?? new DOMRect();
    return {
      x: clientX - box.left - box.width / 2,
      y: clientY - box.top - box.height / 2,
    };
  }

  function moveBy({ x, y }: Offset): void {
    onView({ ...view, centre: placeAt(inMap({ x: -x, y: -y }), view) });
  }

  const turnWheel = useEffectEvent((event: WheelEvent) => {
    onView(zoomed(view, event.deltaY < 0 ? 1 : -1, inMap(pointOf(event))));
  });
  useEffect(() => {
    const frame = frameRef.current;
    let last = Number.NEGATIVE_INFINITY;
    const take = (event: WheelEvent) => {
      // The page must not scroll, and browsers let only such a listener say so.
      event.preventDefault();
      if (event.deltaY === 0 || event.timeStamp - last < WHEEL_PAUSE_MS) return;
      last = event.timeStamp;
      turnWheel(event);
    };
    frame?.addEventListener('wheel', take, { passive: false });
    return () => frame?.removeEventListener('wheel', take);
  }, []);

  function press(event: PointerEvent<HTMLElement>): void {
    fingers.current.set(event.pointerId, pointOf(event));
    gesture.current = { start: pointOf(event), isDrag: false, spread: spreadOf(fingers.current) };
    // A captured press would never reach the person under it.
    if (!isOnPerson(event)) event.currentTarget.setPointerCapture(event.pointerId);
  }

  function move(event: PointerEvent<HTMLElement>): void {
    const { current } = gesture;
    if (!fingers.current.has(event.pointerId)) return;
    // Let go of where this map doesn't hear it.
    if (event.buttons === 0) {
      release(event);
      return;
    }
    const point = pointOf(event);
    fingers.current.set(event.pointerId, point);
    if (fingers.current.size > 1) {
      pinch();
      return;
    }
    const way = { x: point.x - current.start.x, y: point.y - current.start.y };
    current.isDrag ||= Math.hypot(way.x, way.y) > TAP_PX;
    if (!current.isDrag) return;
    // Whoever drags the map by a person doesn't mean them.
    event.currentTarget.setPointerCapture(event.pointerId);
    if (Math.hypot(way.x, way.y) < REDRAW_PX) {
      showShift(way);
      return;
    }
    current.start = point;
    moveBy(way);
  }

  function pinch(): void {
    const { current } = gesture;
    current.isDrag = true;
    const ratio = spreadOf(fingers.current) / (current.spread || 1);
    const steps = ratio > PINCH ? 1 : ratio < 1 / PINCH ? -1 : 0;
    if (steps === 0) return;
    current.spread = spreadOf(fingers.current);
    onView(zoomed(view, steps, inMap(middleOf(fingers.current))));
  }

  function release(event: PointerEvent<HTMLElement>): void {
    const { start, isDrag } = gesture.current;
    if (!fingers.current.delete(event.pointerId)) return;
    const [left] = fingers.current.values();
    // The finger that stays goes on from where it is.
    if (left) {
      gesture.current.start = left;
      return;
    }
    const point = pointOf(event);
    if (isDrag) moveBy({ x: point.x - start.x, y: point.y - start.y });
    else if (event.type === 'pointerup' && !isOnPerson(event)) onTap?.(placeAt(inMap(point), view));
  }

  /** Only the picture moves; what it shows is worked out anew once it has come to rest. */
  function showShift({ x, y }: Offset): void {
    if (worldRef.current) worldRef.current.style.translate = `${x}px ${y}px`;
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the new view has the shift in it
  useLayoutEffect(() => showShift({ x: 0, y: 0 }), [view]);

  function pressKey(event: KeyboardEvent): void {
    const way = KEYS[event.key];
    if (way) moveBy({ x: way.x * KEY_STEP_PX, y: way.y * KEY_STEP_PX });
    else if (event.key === '+' || event.key === '=') onView(zoomed(view, 1));
    else if (event.key === '-') onView(zoomed(view, -1));
    else return;
    event.preventDefault();
  }

  // Turned corners must not be bare.
  const edge = Math.hypot(size.width, size.height);
  const covered = turn === 0 ? size : { width: edge, height: edge };
  return (
    // biome-ignore lint/a11y/useSemanticElements: there is no element for a map
    <div
      ref={frameRef}
      className="map-surface"
      role="group"
      aria-label={label}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys move it
      tabIndex={0}
      onKeyDown={pressKey}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
    >
      <div ref={worldRef} className="map-world">
        <div className="map-turned" style={{ '--turn': `${turn}deg` } as CSSProperties}>
          {tilesUrl &&
            tilesOf(view, covered).map(({ key, address, x, y }) => (
              <img
                key={key}
                alt=""
                draggable={false}
                // Who runs such a server wants to know who uses it.
                referrerPolicy="strict-origin-when-cross-origin"
                src={`${tilesUrl}/${address}.png`}
                style={{ left: x, top: y }}
              />
            ))}
          <svg aria-hidden>
            {lines.map(({ key, places, kind }) => (
              <polyline key={key} className={kind} points={pointsOf(places, view)} />
            ))}
          </svg>
          {children}
        </div>
      </div>
    </div>
  );
}

/** Something that stands at a place of the map, upright however that is turned. */
export function MapSpot({ place, view, shift = 0, accuracy = 0, children }: MapSpotProps) {
  const { x, y } = offsetOf(place, view);
  const doubt = 2 * pixelsOf(accuracy, place, view.zoom);
  return (
    <>
      {doubt > PIN_PX && (
        <i className="map-doubt" style={{ left: x, top: y, width: doubt, height: doubt }} />
      )}
      <div className="map-spot" style={{ left: x, top: y, marginLeft: shift }}>
        {children}
      </div>
    </>
  );
}

interface MapSpotProps {
  place: Place;
  view: MapView;
  /** In pixels, where somebody else stands there already. */
  shift?: number;
  /** In metres: it may be anywhere around. */
  accuracy?: number;
  children: ReactNode;
}

const KEYS: Readonly<Record<string, Offset | undefined>> = {
  ArrowLeft: { x: 1, y: 0 },
  ArrowRight: { x: -1, y: 0 },
  ArrowUp: { x: 0, y: 1 },
  ArrowDown: { x: 0, y: -1 },
};

function isOnPerson({ target }: PointerEvent): boolean {
  return target instanceof Element && target.closest('button') !== null;
}

function pointsOf(places: readonly Place[], view: MapView): string {
  return places
    .map((place) => {
      const { x, y } = offsetOf(place, view);
      return `${x.toFixed(1)},${y.toFixed(1)}`;
    })
    .join(' ');
}

function spreadOf(fingers: ReadonlyMap<number, Offset>): number {
  const [a, b] = fingers.values();
  return a && b ? Math.hypot(a.x - b.x, a.y - b.y) : 0;
}

function middleOf(fingers: ReadonlyMap<number, Offset>): Offset {
  const [a = { x: 0, y: 0 }, b = a] = fingers.values();
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 };
}
