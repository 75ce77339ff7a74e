import { revisionAfter } from '../lead/wire';
import type { MusicState, MusicTrack, MusicWish } from './state';

/** Of silence between two songs. */
const TRACK_GAP_MS = 1500;
/** All get the news before it holds. */
const START_LEAD_MS = 1000;
/** After a silence nobody has the song ready, and all want to hear how it begins. */
const FIRST_LEAD_MS = 2500;
/** The music service doesn't say how long its songs are; others come after them all the same. */
const UNTIMED_MS = 240_000;
/** A jump to the very end would only click. */
const BEFORE_END_MS = 50;

/** Where the queue stands at a moment. */
export interface TimelineHead {
  /** -1 when nothing plays any more. */
  readonly index: number;
  /** Below 0 before the song begins. */
  readonly positionMs: number;
  readonly playing: boolean;
  /** When the song has begun, or will. */
  readonly startAt: number;
}

export type MusicAction =
  | { do: 'play'; index: number; positionMs?: number }
  /** Begins at that moment, for all. */
  | { do: 'cue'; index: number; at: number }
  | { do: 'pause' | 'resume' | 'stop' }
  | { do: 'seek'; positionMs: number }
  | { do: 'queue'; queue: readonly MusicTrack[] }
  | { do: 'wishes'; wishes: readonly MusicWish[] };

export const SILENCE: TimelineHead = { index: -1, positionMs: 0, playing: false, startAt: 0 };

/** `now` is the leader's time. */
export function timelineAt(state: MusicState, now: number): TimelineHead {
  const { cur, pos, t0, paused, queue } = state;
  if (!queue[cur]) return SILENCE;
  let startAt = t0 - pos;
  if (paused || now < t0) return { index: cur, positionMs: pos, playing: false, startAt };
  for (let index = cur; ; index++) {
    const length = trackLength(queue, index);
    const positionMs = now - startAt;
    if (positionMs < 0 || positionMs < length || length === 0) {
      return { index, positionMs, playing: positionMs >= 0, startAt };
    }
    if (index === queue.length - 1) return SILENCE;
    startAt += length + TRACK_GAP_MS;
  }
}

/** The only way in which the leader changes anything. */
export function reduceMusicState(state: MusicState, now: number, action: MusicAction): MusicState {
  return { ...state, t0: now, ...changeOf(state, now, action), rev: revisionAfter(state.rev) };
}

/** Whether the received one counts from now on. */
export function isNewerMusicState(held: MusicState | null, received: MusicState): boolean {
  if (!held || received.rev > held.rev) return true;
  return received.rev === held.rev && received.dj === held.dj;
}

/** 0 for a song that ends on no timeline. */
function trackLength(queue: readonly MusicTrack[], index: number): number {
  const { durationMs = 0, link } = queue[index] ?? {};
  return durationMs <= 0 && link && index < queue.length - 1 ? UNTIMED_MS : Math.max(0, durationMs);
}

function changeOf(state: MusicState, now: number, action: MusicAction): Partial<MusicState> {
  const { queue } = state;
  const head = timelineAt(state, now);
  const here = { cur: head.index, pos: Math.max(0, head.positionMs) };
  const within = (index: number) => Math.min(Math.max(index, -1), queue.length - 1);
  switch (action.do) {
    case 'play':
      return {
        ...{ cur: within(action.index), pos: Math.max(0, action.positionMs ?? 0) },
        ...{ t0: now + (head.index < 0 ? FIRST_LEAD_MS : START_LEAD_MS), paused: false },
      };
    case 'cue':
      return { cur: within(action.index), pos: 0, t0: Math.max(now, action.at), paused: false };
    case 'pause':
      return { ...here, paused: true };
    case 'resume':
      return { ...here, t0: now + START_LEAD_MS, paused: false };
    case 'seek': {
      const cur = head.index < 0 ? state.cur : head.index;
      const end = Math.max(0, (queue[cur]?.durationMs ?? 0) - BEFORE_END_MS);
      const pos = Math.min(Math.max(0, action.positionMs), end);
      return { cur, pos, t0: state.paused ? now : now + START_LEAD_MS };
    }
    case 'queue':
      return { queue: action.queue, ...placeIn(action.queue, state, head) };
    case 'wishes':
      return { ...here, wishes: action.wishes };
    case 'stop':
      return { cur: -1, pos: 0, paused: false };
  }
}

/** What plays goes on without a jump, wherever it stands now; if it is gone, the next one begins. */
function placeIn(
  queue: readonly MusicTrack[],
  { queue: before, paused }: MusicState,
  { index, positionMs }: TimelineHead,
): Partial<MusicState> {
  const cur = queue.findIndex(({ id }) => id === before[index]?.id);
  if (cur >= 0) return { cur, pos: Math.max(0, positionMs) };
  if (index < 0 || queue.length === 0) return { cur: -1, pos: 0, paused: false };
  return { cur: Math.min(index, queue.length - 1), pos: 0, paused };
}
