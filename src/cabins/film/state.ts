import { isPublicHttpUrl } from '../../common/public-url';
import { isSealedLink, LONGEST_LINK } from '../sealed-link';

/** All get the news before a film begins or goes on. */
const WATCH_START_DELAY_MS = 3000;
/** After the last one they begin anew: otherwise whoever tells of that one has the last word. */
const REVISIONS = 2 ** 53;
/** So long a late word about a film that has been closed doesn't bring it back. */
const LEFTOVER_MS = 10_000;

export const LONGEST_FILM_TITLE = 180;
/** What a film without a title is called. */
export const UNTITLED = 'Фильм';

/** The film of a cabin, the same for all. */
export interface WatchState {
  /** Each change raises it. */
  readonly rev: number;
  /** The device that has told of it, by its nick. */
  readonly by: string;
  /** The leader, by whose clock `t0` counts; empty where it counts by that of whoever tells it. */
  readonly clk: string;
  /** A sealed file, or a link that plays straight from its server. */
  readonly url: string;
  readonly title: string;
  /** Of a file; empty where nobody knows. */
  readonly mime: string;
  /** 0 while nobody knows. */
  readonly durationMs: number;
  /** When the film is at `pos`. */
  readonly t0: number;
  readonly pos: number;
  readonly paused: boolean;
  /** The device that all wait for, or nobody. */
  readonly wait: string;
  readonly isClosed: boolean;
  /** What other clients have added. */
  readonly others: Readonly<Record<string, unknown>>;
}

export type FilmToOpen = Pick<WatchState, 'url' | 'title' | 'mime' | 'durationMs'>;

export type WatchAction =
  | { do: 'open'; film: FilmToOpen }
  | { do: 'pause' | 'resume' | 'close' }
  | { do: 'seek'; positionMs: number }
  | { do: 'hold'; nick: string }
  /** Only the clock changes. */
  | { do: 'keep' };

export interface WatchNews {
  readonly state: WatchState;
  /** The moment of telling, by the clock of the state. */
  readonly at: number;
}

export type WatchMessage = ({ kind: 'watch' } & WatchNews) | { kind: 'watch-req' };

/** Where the film is, by the clock of its state. */
export function watchPositionAt(state: WatchState, now: number): number {
  const { pos, t0, paused, wait, durationMs } = state;
  const position = paused || wait ? pos : pos + Math.max(0, now - t0);
  return durationMs > 0 ? Math.min(position, durationMs) : position;
}

/** The only way in which a film changes. `now` is by the clock of the state. */
export function reduceWatchState(
  state: WatchState,
  now: number,
  by: string,
  action: WatchAction,
): WatchState {
  return { ...state, ...changeOf(state, now, action), rev: (state.rev + 1) % REVISIONS, by };
}

/** Whether what somebody tells counts from now on; everybody decides alike. */
export function isNewerWatch(held: WatchState | null, told: WatchState, heldMs: number): boolean {
  if (!held) return true;
  // Whoever has heard only of the end doesn't know which film it was.
  const isLeftover = (!held.url || told.url === held.url) && heldMs < LEFTOVER_MS;
  if (held.isClosed && !told.isClosed && !isLeftover) return true;
  if (told.rev !== held.rev) return isLaterRevision(told.rev, held.rev);
  return told.t0 === held.t0 ? contentOf(told) > contentOf(held) : told.t0 > held.t0;
}

/** The shorter way from one to the other says which came first. */
export function isLaterRevision(rev: number, other: number): boolean {
  const isLarger = rev > other;
  return Math.abs(rev - other) < REVISIONS / 2 ? isLarger : !isLarger;
}

/** The link, or nothing when it leads to no film that all could be shown. */
export function safeWatchUrl(text: string): string {
  const url = text.trim();
  const isShareable = isSealedLink(url) || (/^https:/i.test(url) && isPublicHttpUrl(url));
  return isShareable && url.length <= LONGEST_LINK ? url : '';
}

function changeOf(state: WatchState, now: number, action: WatchAction): Partial<WatchState> {
  const here = { pos: watchPositionAt(state, now), t0: now, wait: '' };
  switch (action.do) {
    case 'open':
      return {
        ...{ ...action.film, pos: 0, t0: now + WATCH_START_DELAY_MS },
        ...{ paused: false, wait: '', isClosed: false, others: {} },
      };
    case 'pause':
      return { ...here, paused: true };
    case 'resume':
      return { ...here, t0: now + WATCH_START_DELAY_MS, paused: false };
    case 'close':
      return { ...here, isClosed: true };
    case 'seek': {
      const end = state.durationMs || Number.POSITIVE_INFINITY;
      const pos = Math.min(Math.max(0, action.positionMs), end);
      return { pos, t0: state.paused ? now : now + WATCH_START_DELAY_MS, wait: '' };
    }
    case 'hold':
      return { ...here, wait: action.nick };
    case 'keep':
      return {};
  }
}

/** Of two who press in the same moment all choose the same. */
function contentOf({ url, title, pos, paused, wait, isClosed }: WatchState): string {
  return JSON.stringify([isClosed, paused, url, title, pos, wait]);
}
