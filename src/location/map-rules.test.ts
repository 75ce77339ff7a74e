import { expect, it } from 'vitest';
import { GEO_ICONS, geoIconById } from './icons';
import { distanceMeters, fromTile, toTile } from './mercator';
import { moveOn } from './movement';
import { formatAgo, formatDistance, formatEta } from './texts';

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
