import { onNextTouch } from '../../alerts/touch';
import { appLog } from '../../platform/log';
import { Patience, type Trouble } from './patience';
import { type WatchState, watchPositionAt } from './state';
import type { FilmSync } from './sync';

const LOOK_MS = 250;
/** What is further from its place is set right at once, though it can be seen. */
const JUMP_MS = 250;
/** From there on the speed changes, until nearly nothing is missing. */
const OFF_MS = 40;
const IN_STEP_MS = 8;
const CATCH_UP_MS = 2500;
const MOST_SPEED = 0.03;
/** In a pause nobody sees that others stand there. */
const REST_MS = 400;
/** Until then the place of a player that has just begun or jumped says nothing. */
const SETTLING_MS = 600;
const LONGEST_JUMP_MS = 5000;
/** The others hear of it before they begin. */
const ASK_AHEAD_MS = 1000;
/** Between two pictures nothing may be there for a moment. */
const STARVED_MS = 400;
/** Whoever comes in later fetches the film without holding it up. */
const BEGINNING_MS = 10_000;
const END_MS = 500;

/**
 * Shows the film of a cabin where all see it, and keeps it there. Small distances go by speed. Ends
 * with `life`.
 */
export class FilmPlayer {
  /** What it shows has yet to be fetched, is there, or won't come. */
  file: 'fetching' | 'ready' | 'lost' = 'fetching';
  /** Nothing is set right meanwhile. */
  isStopped = false;
  private readonly patience: Patience;
  private startTimer: ReturnType<typeof setTimeout> | undefined;
  /** When it has begun or jumped last, by `performance.now()`. */
  private movedAt = Number.NEGATIVE_INFINITY;
  /** How long the last jumps have taken, and the last starts. */
  private readonly costs = { jump: 100, start: 50 };
  private learning: keyof FilmPlayer['costs'] | null = null;
  private isOff = false;
  private farLooks = 0;
  private starvedSince: number | null = null;
  private readonly sawBeginning: boolean;
  /** It has been where the others are, so they should wait when it can't go on. */
  private isWithOthers: boolean;

  constructor(
    private readonly video: HTMLVideoElement,
    private readonly film: FilmSync,
    private readonly life: AbortSignal,
  ) {
    this.patience = new Patience(film);
    this.sawBeginning = film.readPosition() < BEGINNING_MS;
    this.isWithOthers = this.sawBeginning;
    // Otherwise it leaves out small changes of its speed.
    video.preservesPitch = false;
    const timer = setInterval(() => this.look(), LOOK_MS);
    life.addEventListener('abort', () => {
      clearInterval(timer);
      clearTimeout(this.startTimer);
      film.release();
      video.pause();
    });
    this.look();
  }

  /** Call it when the film has changed. */
  look(): void {
    const { state } = this.film;
    if (!state || this.isStopped || this.life.aborted) return;
    clearTimeout(this.startTimer);
    const now = this.film.stateNow();
    const isStanding = state.paused || state.wait !== '';
    // Until the new leader's clock is known it goes on as it does.
    if (!isStanding && now === null) return;
    const leftMs = isStanding ? Number.POSITIVE_INFINITY : state.t0 - (now ?? 0);
    if (this.file === 'ready') {
      if (isStanding) this.rest(state.pos, REST_MS);
      else if (leftMs > this.costs.start) {
        this.rest(state.pos, IN_STEP_MS);
        const waitMs = Math.min(leftMs - this.costs.start, LOOK_MS);
        this.startTimer = setTimeout(() => this.look(), waitMs);
      } else this.run(watchPositionAt(state, now ?? 0));
    }
    // The film may change by it.
    this.askForTime(state, leftMs);
  }

  private askForTime(state: WatchState, leftMs: number): void {
    const trouble = this.trouble();
    const now = performance.now();
    this.starvedSince = trouble === 'data' ? (this.starvedSince ?? now) : null;
    const isStarved = this.starvedSince !== null && now - this.starvedSince >= STARVED_MS;
    const isDue = leftMs < ASK_AHEAD_MS && !state.wait;
    const isAsking = trouble === 'file' ? this.sawBeginning : this.isWithOthers && isStarved;
    if (!this.patience.look(trouble, isDue && isAsking)) this.isWithOthers = false;
  }

  private trouble(): Trouble {
    const { file, video, film } = this;
    if (file !== 'ready') return file === 'fetching' ? 'file' : null;
    const isEnding = video.duration * 1000 - this.position < END_MS;
    if (video.error || isEnding) return null;
    // When all have waited, it has to last for a while.
    const enough = film.isHeldUp ? video.HAVE_ENOUGH_DATA : video.HAVE_FUTURE_DATA;
    return video.seeking || video.readyState < enough ? 'data' : null;
  }

  private get position(): number {
    return this.video.currentTime * 1000;
  }

  private rest(positionMs: number, tolerance: number): void {
    const { video } = this;
    if (!video.paused) video.pause();
    this.learning = null;
    if (!this.trouble()) this.isWithOthers = true;
    if (Math.abs(this.position - positionMs) > tolerance) video.currentTime = positionMs / 1000;
  }

  private run(expectedMs: number): void {
    const { video } = this;
    const now = performance.now();
    if (video.ended || video.error || video.duration * 1000 <= expectedMs) return;
    if (video.paused) {
      const isThere = Math.abs(this.position - expectedMs) < JUMP_MS;
      if (!isThere) this.jump(expectedMs);
      this.learning = isThere ? 'start' : 'jump';
      this.movedAt = now;
      video.play().catch((error) => this.takeRefusal(error));
      return;
    }
    // A slow line is no slow player.
    const isMoving = !video.seeking && video.readyState >= video.HAVE_FUTURE_DATA;
    if (!isMoving) this.movedAt = now;
    if (now - this.movedAt < SETTLING_MS) return;
    const driftMs = this.position - expectedMs;
    this.learn(driftMs);
    this.farLooks = Math.abs(driftMs) < JUMP_MS ? 0 : this.farLooks + 1;
    if (this.farLooks > 1) {
      appLog.info('room', '[watch] jump', { driftMs: Math.round(driftMs) });
      this.jump(expectedMs);
      this.learning = 'jump';
      return;
    }
    if (this.farLooks === 0) this.isWithOthers = true;
    this.isOff = Math.abs(driftMs) > (this.isOff ? IN_STEP_MS : OFF_MS);
    const change = Math.min(MOST_SPEED, Math.max(-MOST_SPEED, -driftMs / CATCH_UP_MS));
    video.playbackRate = this.isOff ? 1 + change : 1;
  }

  /** Browsers may let it begin only when the user has touched the page. */
  private takeRefusal(error: unknown): void {
    if (!(error instanceof DOMException) || error.name !== 'NotAllowedError') return;
    this.isStopped = true;
    onNextTouch(() => {
      this.isStopped = false;
      this.look();
    });
  }

  private jump(expectedMs: number): void {
    this.farLooks = 0;
    this.movedAt = performance.now();
    this.video.playbackRate = 1;
    this.video.currentTime = (expectedMs + this.costs.jump) / 1000;
  }

  /** The next time it begins as much earlier as it was late now. */
  private learn(driftMs: number): void {
    const { learning, costs } = this;
    if (!learning) return;
    this.learning = null;
    costs[learning] = Math.min(LONGEST_JUMP_MS, Math.max(0, costs[learning] - driftMs));
  }
}
