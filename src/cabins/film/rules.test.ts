import { expect, it } from 'vitest';
import { xml } from '../../chats/stanza';
import { safeWatchUrl, type WatchState } from './state';
import { formatFilmTime } from './ui/film-clock';
import { CABIN_WATCH_NS, decodeWatchMessage, encodeWatchMessage } from './wire';

const KEY = 'a'.repeat(88);
const STATE: WatchState = {
  ...{ rev: 3, by: 'papa', clk: 'mama', url: 'https://films.test/a.mp4', title: 'Лето' },
  ...{ mime: 'video/mp4', durationMs: 60_000, t0: 1_700_000_000_000.5, pos: 1500 },
  ...{ paused: true, wait: '', isClosed: false },
};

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

it('tells a film as it is, and takes nothing that could not be watched', () => {
  const sent = encodeWatchMessage({ kind: 'watch', state: STATE, at: 5 });
  expect(decodeWatchMessage(sent, 'papa')).toEqual({ kind: 'watch', state: STATE, at: 5 });
  for (const wrong of [
    ...[{ rev: '-1' }, { rev: '1.5' }, { t0: '' }, { t0: '1e300' }, { pos: '-1' }, { at: 'now' }],
    ...[{ dur: 'Infinity' }, { url: 'http://films.test/a.mp4' }, { wait: 'a'.repeat(257) }],
  ]) {
    const forged = xml('watch', { ...sent.attrs, ...wrong, xmlns: CABIN_WATCH_NS });
    expect(decodeWatchMessage(forged, 'papa'), JSON.stringify(wrong)).toBeNull();
  }
});

it('writes hours only where there are any', () => {
  expect([0, 65_000, 3_725_000].map(formatFilmTime)).toEqual(['0:00', '1:05', '1:02:05']);
});
