/** Pixels of a tile's edge. */
export const GEO_TILE_SIZE = 256;
export const MIN_ZOOM = 3;
export const MAX_ZOOM = 18;

/** Where the projection ends; the poles lie infinitely far away. */
const GEO_LAT_LIMIT = 85.05;
export const EARTH_RADIUS_M = 6_371_000;

export interface Place {
  readonly lat: number;
  readonly lon: number;
}

/** In tiles from the upper left corner of the world, with fractions. */
export interface TilePoint {
  readonly x: number;
  readonly y: number;
}

export function toTile({ lat, lon }: Place, zoom: number): TilePoint {
  const angle = radians(clampValue(lat, -GEO_LAT_LIMIT, GEO_LAT_LIMIT));
  const size = 2 ** zoom;
  return {
    x: ((lon + 180) / 360) * size,
    y: ((1 - Math.log(Math.tan(angle) + 1 / Math.cos(angle)) / Math.PI) / 2) * size,
  };
}

export function fromTile({ x, y }: TilePoint, zoom: number): Place {
  const size = 2 ** zoom;
  const north = Math.PI * (1 - (2 * y) / size);
  return { lat: (Math.atan(Math.sinh(north)) * 180) / Math.PI, lon: (x / size) * 360 - 180 };
}

/** Along the surface of the earth. */
export function distanceMeters(from: Place, to: Place): number {
  const [lat, otherLat] = [radians(from.lat), radians(to.lat)];
  const half = (angle: number) => Math.sin(angle / 2) ** 2;
  const chord =
    half(otherLat - lat) + Math.cos(lat) * Math.cos(otherLat) * half(radians(to.lon - from.lon));
  return 2 * EARTH_RADIUS_M * Math.asin(Math.min(1, Math.sqrt(chord)));
}

export function clampValue(value: number, min: number, max: number): number {
  return Math.min(max, Math.max(min, value));
}

const radians = (degrees: number): number => (degrees * Math.PI) / 180;
