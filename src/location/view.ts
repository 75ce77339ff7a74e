import {
  clampValue,
  EARTH_RADIUS_M,
  fromTile,
  GEO_TILE_SIZE,
  MAX_ZOOM,
  MIN_ZOOM,
  type Place,
  toTile,
} from './mercator';

/** What part of the world a map shows. */
export interface MapView {
  readonly centre: Place;
  readonly zoom: number;
}

/** In pixels, from the middle of the map. */
export interface Offset {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

interface Tile extends Offset {
  /** Of its picture. */
  readonly address: string;
  /** The same picture may stand there twice, where the world begins anew. */
  readonly key: string;
}

/** Nobody should stand at the very edge, nor under the buttons there. */
const EDGE = 84;
/** For somebody alone: the street they are in. */
const CLOSE_ZOOM = 15;

export function offsetOf(place: Place, { centre, zoom }: MapView): Offset {
  const point = toTile(place, zoom);
  const middle = toTile(centre, zoom);
  return {
    x: aroundTheWorld(point.x - middle.x, zoom) * GEO_TILE_SIZE,
    y: (point.y - middle.y) * GEO_TILE_SIZE,
  };
}

export function placeAt({ x, y }: Offset, { centre, zoom }: MapView): Place {
  const middle = toTile(centre, zoom);
  const size = 2 ** zoom;
  const { lat, lon } = fromTile(
    {
      x: middle.x + x / GEO_TILE_SIZE,
      y: clampValue(middle.y + y / GEO_TILE_SIZE, 0, size),
    },
    zoom,
  );
  return { lat, lon: ((((lon + 180) % 360) + 360) % 360) - 180 };
}

/** Zooms in or out; what is at `fixed` stays there. */
export function zoomed(view: MapView, steps: number, fixed: Offset = { x: 0, y: 0 }): MapView {
  const zoom = clampValue(view.zoom + steps, MIN_ZOOM, MAX_ZOOM);
  const place = placeAt(fixed, view);
  const moved = { centre: place, zoom };
  return { centre: placeAt({ x: -fixed.x, y: -fixed.y }, moved), zoom };
}

/** Shows all of them, as near as that goes. */
export function viewOf(places: readonly Place[], { width, height }: Size): MapView | null {
  const [first] = places;
  if (!first) return null;
  for (let zoom = places.length > 1 ? MAX_ZOOM : CLOSE_ZOOM; ; zoom--) {
    const offsets = places.map((place) => offsetOf(place, { centre: first, zoom }));
    const [xs, ys] = [offsets.map(({ x }) => x), offsets.map(({ y }) => y)];
    const [left, right] = [Math.min(...xs), Math.max(...xs)];
    const [top, bottom] = [Math.min(...ys), Math.max(...ys)];
    const isFit = right - left <= width - 2 * EDGE && bottom - top <= height - 2 * EDGE;
    if (!isFit && zoom > MIN_ZOOM) continue;
    // On two continents: the middle may be an ocean without anybody.
    if (!isFit) return { centre: first, zoom };
    const middle = { x: (left + right) / 2, y: (top + bottom) / 2 };
    // In one house: who sees only a roof doesn't know where it stands.
    return { centre: placeAt(middle, { centre: first, zoom }), zoom: Math.min(zoom, 17) };
  }
}

/** Below that one hides the other. */
const HIDDEN_PX = 44;
/** A little more, as hardly two of them stand at the very same place. */
const STEP_PX = 52;

/** People in one house stand side by side on the map. */
export function standBeside<T extends Place>(people: readonly T[], view: MapView) {
  const taken: Offset[] = [];
  return people.map((person) => {
    const { x, y } = offsetOf(person, view);
    let shift = 0;
    const isTaken = () =>
      taken.some((other) => Math.hypot(other.x - x - shift, other.y - y) < HIDDEN_PX);
    // To both sides in turn, or half of a large family would stand beyond the edge.
    while (isTaken()) shift = shift > 0 ? -shift : STEP_PX - shift;
    taken.push({ x: x + shift, y });
    return { person, shift };
  });
}

/** How many pixels a way of that length takes at a place. */
export function pixelsOf(meters: number, { lat }: Place, zoom: number): number {
  const world = 2 * Math.PI * EARTH_RADIUS_M * Math.cos((lat * Math.PI) / 180);
  return (meters / world) * GEO_TILE_SIZE * 2 ** zoom;
}

/** The pictures that cover the map, and one more around it for whoever moves it. */
export function tilesOf(view: MapView, { width, height }: Size): readonly Tile[] {
  const { zoom } = view;
  const middle = toTile(view.centre, zoom);
  const count = 2 ** zoom;
  const range = (from: number, length: number) => {
    const half = length / 2 / GEO_TILE_SIZE;
    const first = Math.floor(from - half) - 1;
    return Array.from({ length: Math.ceil(from + half) + 1 - first }, (_, index) => first + index);
  };
  return range(middle.y, height)
    .filter((row) => row >= 0 && row < count)
    .flatMap((row) =>
      range(middle.x, width).map((column) => ({
        x: (column - middle.x) * GEO_TILE_SIZE,
        y: (row - middle.y) * GEO_TILE_SIZE,
        address: `${zoom}/${((column % count) + count) % count}/${row}`,
        key: `${zoom}/${column}/${row}`,
      })),
    );
}

/** The shorter way: over the date line two neighbours are neighbours. */
function aroundTheWorld(columns: number, zoom: number): number {
  const size = 2 ** zoom;
  return columns - Math.round(columns / size) * size;
}
