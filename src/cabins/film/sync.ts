import type { Leader } from '../lead/lead';
import {
  type FilmToOpen,
  isLaterRevision,
  isNewerWatch,
  reduceWatchState,
  type WatchAction,
  type WatchMessage,
  type WatchState,
  watchPositionAt,
} from './state';

/** So long a device that all wait for may be silent. It tells of itself more often. */
const HOLD_OVERRIDE_MS = 20_000;
/** Whoever has left may only have changed the line. */
const GONE_MS = 1500;
/** The leader sees to things, and the others only when that fails. */
const OTHERS_WAIT_MS = 4000;
/** Two who both believe that they lead find out within it. */
const NEW_LEADER_MS = 3000;
const ANSWER_MS = 300;
/** Whoever asks sooner after the last word shares the next one. */
const ANSWER_GAP_MS = 2000;
/** Somebody may have missed a change. */
const HEARTBEAT_MS = 30_000;
/** A film that has ended is still there for a while, to talk about it or to see it once more. */
const OVER_MS = 10 * 60_000;
/** Clocks are compared within it. Then what counts is when the news has come. */
const CLOCK_LIMIT_MS = 6000;

/** What the shared film needs from around it. */
export interface FilmNeeds {
  /** To everybody in the cabin. */
  send(message: WatchMessage): Promise<void>;
  ownNick(): string;
  /** Whether the device with this nick is in the cabin. */
  isHere(nick: string): boolean;
  leader(): Leader | null;
  onChange(): void;
  /** Goes on evenly, and is nobody else's. */
  now(): number;
  /** Nearly the same for all, so it says what came later where nobody's clock counts. */
  commonNow(): number;
}

interface Held {
  state: WatchState;
  /** When it was told, by its clock. */
  at: number;
  /** When this device has heard it. */
  heardAt: number;
}

/**
 * The film of a cabin, the same for all. Everybody may change it, and the later change counts. Its
 * time is that of whoever leads the cabin. Ends with `life`.
 */
export class FilmSync {
  private held: Held | null = null;
  /** Of all who have led: a film goes on by the old clock until the new leader has told his time. */
  private readonly offsets = new Map<string, number>();
  private ledSince: number | null = null;
  private toldAt = Number.NEGATIVE_INFINITY;
  /** The others don't know of the last change. */
  private isUntold = false;
  private answerTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly spreadMs = Math.random() * OTHERS_WAIT_MS;

  constructor(
    private readonly needs: FilmNeeds,
    private readonly life: AbortSignal,
  ) {
    life.addEventListener('abort', () => clearTimeout(this.answerTimer));
  }

  get state(): WatchState | null {
    return this.held && !this.held.state.isClosed ? this.held.state : null;
  }

  /** All wait for this device. */
  get isHeldUp(): boolean {
    return this.state !== null && this.state.wait === this.needs.ownNick();
  }

  /** The present moment by the clock of the state; null while that can't be known. */
  stateNow(): number | null {
    const { held } = this;
    if (!held) return null;
    const now = this.needs.now();
    const offsetMs = this.offsetOf(held.state.clk);
    if (offsetMs !== undefined) return now + offsetMs;
    const isCompared = held.state.clk !== '' && now - held.heardAt <= CLOCK_LIMIT_MS;
    return isCompared ? null : this.timeSinceTold(held);
  }

  /** Where the film is now, or about there until the clocks are compared. */
  readPosition(): number {
    const { held } = this;
    return held ? watchPositionAt(held.state, this.stateNow() ?? this.timeSinceTold(held)) : 0;
  }

  /** What is watched there; asked after coming in and after each break of the line. */
  async ask(): Promise<void> {
    await this.needs.send({ kind: 'watch-req' });
  }

  open(film: FilmToOpen): Promise<void> {
    return this.publish({ do: 'open', film });
  }

  /** Shows the change at once. Fails when the others haven't heard of it. */
  async change(action: Exclude<WatchAction, { do: 'open' | 'hold' | 'keep' }>): Promise<void> {
    if (this.state) await this.publish(action);
  }

  /** Lets all wait for this device. Call it again while it needs time. */
  hold(): void {
    const { state } = this;
    if (!state || state.paused || (state.wait && !this.isHeldUp)) return;
    this.publish({ do: 'hold', nick: this.needs.ownNick() }).catch(() => {});
  }

  release(): void {
    if (this.isHeldUp) this.publish({ do: 'resume' }).catch(() => {});
  }

  /** A player has found out how long the film is. Who knows that already keeps to it. */
  noteDuration(durationMs: number): void {
    if (this.learnDuration(durationMs)) this.tell().catch(() => {});
  }

  take(message: WatchMessage): void {
    if (message.kind === 'watch-req') {
      this.answer();
      return;
    }
    const { at } = message;
    const now = this.needs.now();
    const held = this.held?.state ?? null;
    const state = withKnown(message.state, held);
    const heldMs = now - (this.held?.heardAt ?? 0);
    if (!this.isUntold && !isNewerWatch(held, state, heldMs)) {
      // They have missed something.
      if (held && isLaterRevision(held.rev, state.rev)) this.answer();
      else this.toldAt = now;
      if (held?.url === state.url) this.learnDuration(state.durationMs);
      return;
    }
    this.toldAt = now;
    this.isUntold = false;
    this.held = { state, at, heardAt: now };
    this.needs.onChange();
  }

  /** Call it each second, and when anything about the leader has changed. */
  follow(): void {
    const leader = this.needs.leader();
    if (leader && leader.offsetMs !== null) this.offsets.set(leader.nick, leader.offsetMs);
    const now = this.needs.now();
    const isLeader = leader?.nick === this.needs.ownNick();
    this.ledSince = isLeader ? (this.ledSince ?? now) : null;
    const { state, held } = this;
    if (!state || !held) return;
    if (this.isLongOver(state)) {
      // Everybody sees that by themselves.
      this.held = { ...held, state: { ...state, isClosed: true }, heardAt: now };
      this.needs.onChange();
      return;
    }
    if (isLeader && now - this.toldAt > HEARTBEAT_MS) this.tell().catch(() => {});
    const isForeignClock = !state.paused && !state.wait && state.clk !== this.needs.ownNick();
    if (this.ledSince !== null && now - this.ledSince > NEW_LEADER_MS && isForeignClock) {
      this.publish({ do: 'keep' }).catch(() => {});
      return;
    }
    const patienceMs =
      (this.needs.isHere(state.wait) ? HOLD_OVERRIDE_MS : GONE_MS) +
      (isLeader ? 0 : OTHERS_WAIT_MS + this.spreadMs);
    if (state.wait && !this.isHeldUp && now - held.heardAt > patienceMs) {
      this.publish({ do: 'resume' }).catch(() => {});
    }
  }

  private learnDuration(durationMs: number): boolean {
    const { held, state } = this;
    if (!held || !state || state.durationMs > 0 || durationMs <= 0) return false;
    this.held = { ...held, state: { ...state, durationMs } };
    this.needs.onChange();
    return true;
  }

  private isLongOver({ durationMs, pos, t0, paused, wait }: WatchState): boolean {
    const now = this.stateNow();
    if (now === null || durationMs === 0 || paused || wait) return false;
    return now - t0 > durationMs - pos + OVER_MS;
  }

  private async publish(action: WatchAction): Promise<void> {
    if (this.life.aborted) return;
    const own = this.needs.now();
    const by = this.needs.ownNick();
    const { nick: dj = '', offsetMs: djOffsetMs = null } = this.needs.leader() ?? {};
    const clk = djOffsetMs === null ? '' : dj;
    const now = djOffsetMs === null ? this.needs.commonNow() : own + djOffsetMs;
    const { held } = this;
    // The same film by the clock that counts now.
    const heldNow = held ? (this.stateNow() ?? this.timeSinceTold(held)) : now;
    const before = held?.state ?? NO_FILM;
    const same = { ...before, t0: before.t0 + now - heldNow, clk };
    const state = reduceWatchState(same, now, by, action);
    this.held = { state, at: now, heardAt: own };
    this.needs.onChange();
    await this.tell();
  }

  private async tell(): Promise<void> {
    const { held } = this;
    if (!held || this.life.aborted) return;
    this.toldAt = this.needs.now();
    const { state } = held;
    try {
      await this.needs.send({
        kind: 'watch',
        state,
        at: this.stateNow() ?? this.timeSinceTold(held),
      });
      if (this.held === held) this.isUntold = false;
    } catch (error) {
      if (this.held === held) this.isUntold = true;
      throw error;
    }
  }

  /** Once for all who ask meanwhile, and by one of those who know. */
  private answer(): void {
    if (!this.held) return;
    const askedAt = this.needs.now();
    const isLeader = this.needs.leader()?.nick === this.needs.ownNick();
    this.answerTimer ??= setTimeout(
      () => {
        this.answerTimer = undefined;
        if (this.toldAt < askedAt) this.tell().catch(() => {});
      },
      Math.max(
        this.toldAt + ANSWER_GAP_MS - askedAt,
        isLeader ? ANSWER_MS : OTHERS_WAIT_MS + this.spreadMs,
      ),
    );
  }

  private offsetOf(nick: string): number | undefined {
    return nick === this.needs.ownNick() ? 0 : this.offsets.get(nick);
  }

  /** As exact as the line is quick. */
  private timeSinceTold({ at, heardAt }: Held): number {
    return at + this.needs.now() - heardAt;
  }
}

/** Nobody says which film has ended, and not everybody how long it is. */
function withKnown(told: WatchState, held: WatchState | null): WatchState {
  if (told.isClosed) return { ...told, url: held?.url ?? '' };
  const isSame = told.url === held?.url;
  return isSame && told.durationMs === 0 ? { ...told, durationMs: held.durationMs } : told;
}

const NO_FILM: WatchState = {
  ...{ rev: 0, by: '', clk: '', url: '', title: '', mime: '', durationMs: 0 },
  ...{ t0: 0, pos: 0, paused: false, wait: '', isClosed: true, others: {} },
};
