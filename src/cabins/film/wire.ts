import { isRecord } from '../../common/record';
import { cutText, oneLine } from '../../common/text';
import { utf8Length } from '../../omemo/message-encryption';
import { LONGEST_FILM_TITLE, safeWatchUrl, UNTITLED, type WatchNews } from './state';

/** The last moment that a date can name. */
const END_OF_TIME = 8.64e15;
const LONGEST_NICK = 256;
/** What other clients have added is told on, and beside it there has to be room for everything else. */
const MOST_ADDED_BYTES = 4096;
/** A film begins soon after it was told of, or it never would. */
const MOST_AHEAD_MS = 60_000;
const FILM_TYPE = /^video\/[a-z\d.+-]+$/i;

/** Who tells of the film, by their nick, and when by their clock. */
export interface Telling {
  readonly by: string;
  readonly issuedAt: number;
}

/**
 * The film of a cabin as all clients read it. Its times are in the leader's clock, or else in that of
 * whoever tells them. Only clients that compare clocks know `clock`; the others hand it on as it is, so
 * it counts together with its `by`.
 */
export function writeWatchState(
  { state, at }: WatchNews,
  { by, issuedAt }: Telling,
): Record<string, unknown> {
  const { rev, clk, url, title, mime, durationMs, t0, pos, paused, wait, isClosed } = state;
  return {
    ...state.others,
    ...{ rev, by, url: isClosed ? '' : url, title: cutText(title, LONGEST_FILM_TITLE) },
    ...{ t0: clk ? t0 : t0 - at + issuedAt, pos, paused, durationMs, wait },
    ...(clk ? { clk: 'dj', clock: { by, dj: clk, at } } : { clk: 'local' }),
    ...(mime && { mime }),
  };
}

/** null for what says nothing that all could watch. `leader` is the nick of whoever leads now, if anybody does. */
export function readWatchState(
  told: Record<string, unknown>,
  { by, issuedAt }: Telling,
  leader: string,
): WatchNews | null {
  const { rev, by: teller, url: link, title, t0, pos, paused, durationMs, wait, ...more } = told;
  const { clk, clock, mime = '', ...others } = more;
  const isSound =
    isRevision(rev) &&
    teller === by &&
    isText(link) &&
    isText(title, LONGEST_FILM_TITLE) &&
    isNumber(t0, -END_OF_TIME) &&
    isNumber(pos) &&
    typeof paused === 'boolean' &&
    isNumber(durationMs) &&
    isText(wait, LONGEST_NICK) &&
    isText(mime) &&
    (mime === '' || FILM_TYPE.test(mime));
  if (!isSound) return null;
  const url = safeWatchUrl(link);
  const isClosed = link.trim() === '';
  if (!url && !isClosed) return null;
  const { dj, at } = clk === 'dj' ? readClock(clock, by, leader) : { dj: '', at: issuedAt };
  if (at !== null && t0 - at > MOST_AHEAD_MS) return null;
  const state = { rev, by, url, t0, pos, paused, durationMs, wait, mime, clk: dj, isClosed };
  const isSmall = utf8Length(JSON.stringify(others)) <= MOST_ADDED_BYTES;
  return {
    state: { ...state, title: oneLine(title) || UNTITLED, others: isSmall ? others : {} },
    at: at ?? issuedAt,
  };
}

function readClock(clock: unknown, by: string, leader: string) {
  const isTold = isRecord(clock) && clock.by === by;
  if (!isTold || !isText(clock.dj, LONGEST_NICK) || !isNumber(clock.at)) {
    return { dj: leader, at: null };
  }
  return { dj: clock.dj, at: clock.at };
}

function isRevision(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function isNumber(value: unknown, least = 0): value is number {
  return typeof value === 'number' && value >= least && value <= END_OF_TIME;
}

function isText(value: unknown, longest = Number.POSITIVE_INFINITY): value is string {
  return typeof value === 'string' && value.length <= longest;
}
