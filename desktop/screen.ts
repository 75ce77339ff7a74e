import type { Display, Point, Screen } from 'electron';

interface Monitor {
  id: number;
  /** The first pixel, and the size in pixels. */
  origin: Point;
  size: { width: number; height: number };
  scale: number;
  /** Where the system puts it when it counts in scaled units. */
  place: Point;
}

/** As on many desks: the second one stands left of the first, and shows everything larger. */
const MONITORS: readonly [Monitor, Monitor] = [
  {
    id: 2528732444,
    origin: { x: 0, y: 0 },
    size: { width: 1920, height: 1080 },
    scale: 1,
    place: { x: 0, y: 0 },
  },
  {
    id: 2779098405,
    origin: { x: -2880, y: 0 },
    size: { width: 2880, height: 1620 },
    scale: 1.5,
    place: { x: -1920, y: 0 },
  },
];

/** Chromium itself keeps its windows on the screen, so the work area has no end. */
const WORK_AREA_SIZE = { width: Infinity, height: Infinity };

export const screen: Pick<Screen, 'getAllDisplays' | 'getPrimaryDisplay' | 'dipToScreenPoint'> = {
  getAllDisplays: () => MONITORS.map(describe),
  getPrimaryDisplay: () => describe(MONITORS[0]),
  dipToScreenPoint(point) {
    const { origin, place, scale } =
      MONITORS.find((monitor) => contains(monitor, point)) ?? MONITORS[0];
    const toPixel = (axis: 'x' | 'y') =>
      Math.floor(origin[axis] + (point[axis] - place[axis]) * scale);
    return { x: toPixel('x'), y: toPixel('y') };
  },
};

function describe({ id, place, size, scale }: Monitor): Display {
  const bounds = { ...place, width: size.width / scale, height: size.height / scale };
  return { id, bounds, scaleFactor: scale, workAreaSize: WORK_AREA_SIZE } as Display;
}

function contains({ place, size, scale }: Monitor, { x, y }: Point): boolean {
  const [right, bottom] = [place.x + size.width / scale, place.y + size.height / scale];
  return x >= place.x && x < right && y >= place.y && y < bottom;
}
