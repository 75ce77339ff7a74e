import { cutText } from '../common/text';
import { isDj } from './clock';
import { DJ_ONLY, DONE, type RoomsResult, refusal } from './result';
import { roomsStore } from './store';
import type { LyricLine } from './types';

const MAX_LYRICS_BYTES = 65_536;
const MAX_LYRIC_LINES = 1500;
const MAX_LYRIC_CHARS = 200;
const OFFSET = /^\s*\[offset:\s*([+-]?\d+)\s*\]/i;
const STAMP = /^\s*\[(\d{1,3}):(\d{1,2})(?:[.:](\d{1,3}))?\]/;

/** Gives a queued track the words that people sing along to, from a file with the time of each line. */
export async function attachLyrics(trackId: string, file: File): Promise<RoomsResult> {
  if (!isDj()) return DJ_ONLY;
  const isQueued = () => roomsStore.getState().queue.some(({ id }) => id === trackId);
  if (!isQueued()) return refusal('Такого трека нет в очереди.');
  if (file.size > MAX_LYRICS_BYTES) return refusal('Файл текста больше 64 КБ.');
  // A file that has gone since it was chosen has no lines either.
  const lines = parseLrc(await file.text().catch(() => ''));
  if (lines.length === 0) {
    return refusal('В файле нет строк с метками времени – нужен формат LRC: [мм:сс.xx] текст.');
  }
  if (!isQueued()) return refusal('Такого трека нет в очереди.');
  const { lyrics } = roomsStore.getState();
  roomsStore.setState({ lyrics: { ...lyrics, [trackId]: lines } });
  return DONE;
}

/** The lines by their time. A line may be sung several times, and then has several. */
export function parseLrc(text: string): LyricLine[] {
  const lines: LyricLine[] = [];
  let offsetMs = 0;
  for (const line of text.slice(0, MAX_LYRICS_BYTES).split(/\r?\n/)) {
    const offset = OFFSET.exec(line);
    if (offset) {
      offsetMs = Number(offset[1]);
      continue;
    }
    const { times, words } = readStamps(line);
    for (const time of times) lines.push({ atMs: Math.max(0, time - offsetMs), text: words });
  }
  return lines.sort((a, b) => a.atMs - b.atMs).slice(0, MAX_LYRIC_LINES);
}

/** The line that is sung at a moment of the track; -1 before the first. */
export function lyricIndexAt(lines: readonly LyricLine[], positionMs: number): number {
  return lines.findLastIndex(({ atMs }) => atMs <= positionMs);
}

function readStamps(line: string) {
  const times: number[] = [];
  let rest = line;
  for (let stamp = STAMP.exec(rest); stamp; stamp = STAMP.exec(rest)) {
    const [all, minutes, seconds, fraction = ''] = stamp;
    times.push(Number(minutes) * 60_000 + Number(seconds) * 1000 + Number(fraction.padEnd(3, '0')));
    rest = rest.slice(all.length);
  }
  return { times, words: cutText(rest.trim(), MAX_LYRIC_CHARS) };
}
