import { expect, it } from 'vitest';
import { safeWatchUrl } from './state';
import { formatFilmTime } from './ui/film-clock';

const KEY = 'a'.repeat(88);

it.each([
  ['https://films.test/a.mp4', true],
  [` aesgcm://share.test/a#${KEY} `, true],
  ['http://films.test/a.mp4', false],
  ['https://192.168.1.1/a.mp4', false],
  ['https://mama:secret@films.test/a.mp4', false],
  [`aesgcm://share.test/a#${KEY.slice(1)}`, false],
  [`aesgcm://share.test/a#${KEY}0`, false],
  [`https://films.test/${'a'.repeat(2048)}`, false],
  ['javascript:alert(1)', false],
  ['', false],
])('plays %s for all: %s', (link, isPlayed) => {
  expect(safeWatchUrl(link)).toBe(isPlayed ? link.trim() : '');
});

it('writes hours only where there are any', () => {
  expect([0, 65_000, 3_725_000].map(formatFilmTime)).toEqual(['0:00', '1:05', '1:02:05']);
});
