/*
 * Checks how LRC text becomes timed lines, which line belongs to a moment, and who may attach
 * words to which track.
 */
import { expect, it } from 'vitest';
import { openCabin, rooms } from './cabin.fixture';
import { claimDj } from './dj';
import { attachLyrics, lyricIndexAt, parseLrc } from './lyrics';
import { DJ_ONLY, DONE } from './result';
import type { RoomsTrack } from './types';

// A fraction is filled up to three digits: ".5" is 500 ms, ".05" is 50. An offset holds from its
// own line on and is subtracted: +500 moves 2000 to 1500 and 100 to 0 rather than below it, while
// -500 moves 2000 to 2500.
it.each([
  ['[00:12.5]half', [[12_500, 'half']]],
  ['[00:12.05] a twentieth ', [[12_050, 'a twentieth']]],
  ['[1:02:345]', [[62_345, '']]],
  [
    '[00:05] [00:01]twice\r\n[00:03]between',
    [
      [1000, 'twice'],
      [3000, 'between'],
      [5000, 'twice'],
    ],
  ],
  ['[ar:Somebody]\nwords\n[0:1234]', []],
  [
    '[00:01]before\n [Offset: +500]\n[00:02]earlier\n[00:00.1]first\n[offset:-500]\n[00:02]later',
    [
      [0, 'first'],
      [1000, 'before'],
      [1500, 'earlier'],
      [2500, 'later'],
    ],
  ],
])('reads %j', (text, lines) => {
  expect(parseLrc(text).map(({ atMs, text: words }) => [atMs, words])).toEqual(lines);
});

it('knows which line is sung', () => {
  const lines = parseLrc('[00:01]one\n[00:02]two');
  // A line begins exactly at its time, and the last one lasts for good.
  expect([999, 1000, 1999, 2000, 99_000].map((at) => lyricIndexAt(lines, at))).toEqual([
    ...[-1, 0, 0, 1, 1],
  ]);
});

it('gives words to a queued track, when a file has any', async () => {
  const file = (text: string) => new File([text], 'song.lrc');
  openCabin({ queue: [{ id: 'song' } as RoomsTrack] });
  expect(await attachLyrics('song', file('[00:01]la'))).toBe(DJ_ONLY);
  claimDj();
  for (const [trackId, text, message] of [
    ['other', '[00:01]la', 'Такого трека нет в очереди.'],
    ['song', ' '.repeat(65_537), 'Файл текста больше 64 КБ.'],
    ['song', 'la', expect.stringContaining('нужен формат LRC')],
  ]) {
    // One byte over the 65,536 allowed is refused by size, before the text is read.
    expect(await attachLyrics(trackId, file(text))).toEqual({ ok: false, message });
  }
  const gone = file('[00:01]la');
  // A failed read counts as empty text, so the answer is a refusal and not an exception.
  gone.text = () => Promise.reject(new DOMException('', 'NotReadableError'));
  expect(await attachLyrics('song', gone)).toMatchObject({ ok: false });
  expect(await attachLyrics('song', file('[00:01]la'))).toBe(DONE);
  expect(rooms().lyrics).toEqual({ song: [{ atMs: 1000, text: 'la' }] });
});
