import { expect, it } from 'vitest';
import { GEO_ICONS, geoIconById } from './icons';
import { distanceMeters, fromTile, toTile } from './mercator';
import { moveOn } from './movement';
import { formatAgo, formatDistance, formatEta } from './texts';
import { offsetOf, placeAt, standBeside, tilesOf, viewOf, zoomed } from './view';

const MOSCOW = { lat: 55.75, lon: 37.62 };

it('finds a place again on the map, and ends before the poles', () => {
  const back = fromTile(toTile(MOSCOW, 12), 12);
  expect(back.lat).toBeCloseTo(MOSCOW.lat, 9);
  expect(back.lon).toBeCloseTo(MOSCOW.lon, 9);
  expect(toTile({ lat: 89, lon: 180 }, 3)).toEqual(toTile({ lat: 85.05, lon: 180 }, 3));
  expect(distanceMeters({ lat: 0, lon: 0 }, { lat: 0, lon: 180 })).toBeCloseTo(Math.PI * 6_371_000);
});

it.each([
  [formatDistance(999.6), '1000 м'],
  [formatDistance(9999), '10.0 км'],
  [formatDistance(10_000), '10 км'],
  [formatEta(0, 5), '<1 мин'],
  [formatEta(5000, 5), '1 ч 0 мин'],
  [formatEta(9967, 5), '2 ч 0 мин'],
  [formatAgo(4400), 'сейчас'],
  [formatAgo(-60_000), 'сейчас'],
  [formatAgo(90_000), '2 мин назад'],
])('reads %s', (text, expected) => expect(text).toBe(expected));

it('measures a speed by the way where the device reports none that is of use', () => {
  const first = moveOn(undefined, { ...MOSCOW, ts: 0, speed: 3, accuracy: 50 });
  expect(first.maxSpeed).toBeUndefined();
  const north = (meters: number) => MOSCOW.lat + (meters / 6_371_000) * (180 / Math.PI);
  const second = moveOn(first, { lat: north(50), lon: MOSCOW.lon, ts: 10_000, speed: 0.3 });
  expect(second.speeds[0]?.speed).toBeCloseTo(5, 3);
  const late = moveOn(second, { lat: north(900), lon: MOSCOW.lon, ts: 110_000 });
  expect(late.speeds).toHaveLength(1);
  expect(moveOn(late, { ...MOSCOW, ts: 3 * 3_600_000 + 20_000 }, 12)).toMatchObject({
    speeds: [],
    trail: [{ lat: MOSCOW.lat }],
    maxSpeed: 12,
  });
});

it('has every picture once, and one for those it does not know', () => {
  expect(new Set(GEO_ICONS.map(({ id }) => id)).size).toBe(123);
  expect(geoIconById('nothing').id).toBe('poop');
});

it('shows neighbours beside each other over the date line, and all people at once', () => {
  const [anadyr, alaska] = [
    { lat: 64.7, lon: 177.5 },
    { lat: 64.5, lon: -165.4 },
  ];
  const size = { width: 390, height: 420 };
  const view = viewOf([anadyr, alaska], size);
  if (!view) throw new Error('no view');
  expect(Math.abs(view.centre.lon)).toBeGreaterThan(170);
  const [left, right] = [anadyr, alaska].map((place) => offsetOf(place, view));
  expect((right?.x ?? 0) - (left?.x ?? 0)).toBeGreaterThan(100);
  expect((right?.x ?? 0) - (left?.x ?? 0)).toBeLessThan(390);
  const addresses = tilesOf(view, size).map(({ address }) => Number(address.split('/')[1]));
  expect(addresses).toContain(0);
  expect(addresses).toContain(2 ** view.zoom - 1);
  expect(placeAt(offsetOf(alaska, view), view).lon).toBeCloseTo(alaska.lon, 6);
});

it('shows at least the first one where all are too far apart for the map', () => {
  const york = { lat: 40.7, lon: -74 };
  const view = viewOf([MOSCOW, york], { width: 310, height: 380 });
  expect(view && offsetOf(MOSCOW, view)).toEqual({ x: 0, y: 0 });
});

it('keeps in its place what is under the finger while the map zooms', () => {
  const view = { centre: MOSCOW, zoom: 12 };
  const finger = { x: 90, y: -60 };
  const place = placeAt(finger, view);
  const { x, y } = offsetOf(place, zoomed(view, 1, finger));
  expect([x, y]).toEqual([expect.closeTo(90, 6), expect.closeTo(-60, 6)]);
});

it('puts people of one house beside each other, each one step further', () => {
  const view = { centre: MOSCOW, zoom: 17 };
  const beside = { lat: MOSCOW.lat, lon: MOSCOW.lon + 0.00002 };
  expect(standBeside([MOSCOW, beside, MOSCOW], view).map(({ shift }) => shift)).toEqual([
    0, 52, -52,
  ]);
});
