import { compareNames } from '../../common/text';
import type { ClockEstimate } from './clock';
import { LeaderClock } from './leader-clock';
import { ANSWER_GAP_MS, HEARTBEAT_MS, LeaderVoice } from './leader-voice';
import { emptyMusicState, MUSIC_QUEUE_LIMIT, type MusicMessage, type MusicState } from './state';
import {
  isNewerMusicState,
  type MusicAction,
  reduceMusicState,
  SILENCE,
  type TimelineHead,
  timelineAt,
} from './timeline';
import { fitsMessage } from './wire';

const WATCH_MS = 6000;
/** A killed program doesn't say that it has ended. */
const GONE_AFTER_MS = 30_000;
/** So long whoever wants something waits for a sign of life. Forty songs may be before it on the line. */
const SIGN_OF_LIFE_MS = 5000;
/** Which each heir has to begin, on whatever line. */
const HEIR_MS = 15_000;
/** What plays already comes before any wish to lead. */
const FIRST_ANSWER_MS = 3000;
/** More than a leader does at once who comes back and finds what was asked of him meanwhile. */
const MISSED_CHANGES = 1000;
/** What a leader needs for an answer, and for each song in it on the slowest line. */
const ANSWER_MS = 1000;
const SONG_MS = 100;

/** A device in the talk. */
export interface Seat {
  readonly nick: string;
  /** Phones sleep. */
  readonly isDesktop: boolean;
}

/** What the shared music needs from around it. */
export interface SyncNeeds {
  /** To everybody in the cabin, or to one device. */
  send(message: MusicMessage, to?: string): Promise<void>;
  ownNick(): string;
  seats(): readonly Seat[];
  onChange(): void;
  newId(): string;
  /** Goes on evenly, and is nobody else's. */
  now(): number;
}

/**
 * What plays in a cabin, the same for all: one device leads, and the others measure how far its clock
 * is from theirs. All of it ends with `life`.
 */
export class MusicSync {
  state: MusicState | null = null;
  private readonly leaderClock: LeaderClock;
  private readonly voice: LeaderVoice;
  /** When each of the others has compared the clocks last. */
  private readonly askedBy = new Map<string, number>();
  private leaderHeardAt = 0;
  /** When something last counted that a leader has told. */
  private followedAt = Number.NEGATIVE_INFINITY;
  private missedAt = Number.NEGATIVE_INFINITY;
  private isAnswered = false;
  /** Nobody has told this device of songs, and others may know some. */
  private isNewcomer = true;
  private reminder: ReturnType<typeof setTimeout> | undefined;
  private remindedAt = Number.NEGATIVE_INFINITY;
  /** When this device has heard of the present `t0`. */
  private t0SeenAt = 0;
  private askedAt: number;
  private isClaiming = false;
  /** The revision in which queue and wishes changed last, or in which all of them were heard. */
  private listsRev = -1;

  constructor(
    private readonly needs: SyncNeeds,
    private readonly life: AbortSignal,
  ) {
    this.askedAt = needs.now();
    this.leaderClock = new LeaderClock(needs, life);
    const led = () =>
      this.state && this.isLeader ? { state: this.state, listsRev: this.listsRev } : null;
    this.voice = new LeaderVoice(needs, led, life);
    const watch = setInterval(() => this.inherit(), WATCH_MS);
    life.addEventListener('abort', () => {
      clearInterval(watch);
      clearTimeout(this.reminder);
    });
  }

  get isLeader(): boolean {
    return this.state !== null && this.state.dj !== '' && this.state.dj === this.needs.ownNick();
  }

  /** null for the leader, and until the first answer. */
  get clock(): ClockEstimate | null {
    return this.leaderClock.estimate;
  }

  /** Somebody leads, and is still there. */
  get isLed(): boolean {
    if (this.isLeader) return true;
    return Boolean(this.state?.dj) && this.needs.now() - this.leaderHeardAt < GONE_AFTER_MS;
  }

  /** Something may play already, and nobody has said so yet. */
  get isAsking(): boolean {
    const isWaiting = this.needs.now() - this.askedAt < FIRST_ANSWER_MS;
    return isWaiting && !this.isAnswered && !this.isAlone();
  }

  /** The time by which the state is written; null while this device doesn't know it. */
  leaderNow(): number | null {
    if (this.isLeader) return this.needs.now();
    return this.clock && this.needs.now() + this.clock.offsetMs;
  }

  /** Where the queue stands now: by the common time, or about there until it is known. */
  readHead(): TimelineHead {
    const { state } = this;
    if (!state) return SILENCE;
    const sinceMs = state.dj ? this.needs.now() - this.t0SeenAt : 0;
    return timelineAt(state, this.leaderNow() ?? state.t0 + sinceMs);
  }

  /** The same moment by this device's clock. */
  ownTime(leaderTime: number): number {
    return leaderTime - (this.isLeader ? 0 : (this.clock?.offsetMs ?? 0));
  }

  /** What plays there; asked after coming in and after each break of the line. */
  async ask(): Promise<void> {
    this.askedAt = this.needs.now();
    await this.needs.send({ kind: 'state-req' });
  }

  /** Takes the lead where nobody has it. false when somebody does. */
  async claim(): Promise<boolean> {
    await this.firstAnswer();
    if (this.isLeader) return true;
    if (this.isLed || this.life.aborted) return false;
    const { rev: known = 0, dj = '' } = this.state ?? {};
    this.lead(known + (dj ? MISSED_CHANGES : 1));
    const { rev = 0 } = this.state ?? {};
    await this.needs.send({ kind: 'claim', rev });
    await this.voice.tellLead();
    return this.isLeader;
  }

  /** Whether the leader is still there. One who was killed isn't waited for any longer. */
  async hearsLeader(): Promise<boolean> {
    const askedAt = this.needs.now();
    const { dj } = this.state ?? {};
    const isSame = () => this.state?.dj === dj && !this.life.aborted;
    this.leaderClock.ask();
    while (isSame() && this.leaderHeardAt <= askedAt) {
      if (this.needs.now() - askedAt > SIGN_OF_LIFE_MS) {
        this.leaderHeardAt = askedAt - GONE_AFTER_MS;
        return false;
      }
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    return isSame();
  }

  /** Gives the lead to a device; to nobody with an empty nick. */
  async handOver(to: string): Promise<void> {
    if (!this.state || !this.isLeader) return;
    const rev = this.state.rev + 1;
    await this.needs.send({ kind: 'handover', to, rev });
    this.follow(to, rev);
  }

  /**
   * Who should lead when this device goes: computers before phones, in an order that all share. Some only
   * talk here, and hear the music of another cabin.
   */
  successor(): string {
    const others = this.needs.seats().filter(({ nick }) => nick !== this.needs.ownNick());
    const since = this.needs.now() - HEARTBEAT_MS;
    const hearing = others.filter(
      ({ nick }) => (this.askedBy.get(nick) ?? Number.NEGATIVE_INFINITY) > since,
    );
    return inOrder(hearing.length > 0 ? hearing : others)[0]?.nick ?? '';
  }

  /** Only the leader changes the state; false for all others. */
  change(...actions: readonly MusicAction[]): boolean {
    if (!this.state || !this.isLeader) return false;
    const now = this.needs.now();
    const before = this.state;
    const since = this.listsRev;
    const state = actions.reduce((held, action) => reduceMusicState(held, now, action), before);
    this.state = state;
    if (state.queue !== before.queue || state.wishes !== before.wishes) this.listsRev = state.rev;
    this.needs.onChange();
    void this.voice.tellChange(before, state, since);
    return true;
  }

  /** What concerns songs and wishes is for others; the rest is dealt with here. */
  take(message: MusicMessage, from: string): void {
    const now = this.needs.now();
    if (from === this.state?.dj) this.leaderHeardAt = now;
    switch (message.kind) {
      case 'state':
        if (message.state.dj === from) this.takeState(message.state, message.since);
        else if (message.since === undefined) this.takeReminder(message.state);
        return;
      case 'state-req':
        if (this.isLeader) this.voice.answer();
        else this.remind(from);
        return;
      case 'claim':
        this.takeClaim(from, message.rev);
        return;
      case 'handover':
        if (from !== this.state?.dj) return;
        if (message.to === this.needs.ownNick()) {
          this.lead(message.rev);
          void this.voice.tellLead();
        } else {
          this.follow(message.to, message.rev);
        }
        return;
      case 'ping':
        if (!this.isLeader) return;
        this.askedBy.set(from, now);
        void this.needs
          .send({ kind: 'pong', id: message.id, t1: message.t1, t2: now, t3: now }, from)
          .catch(() => {});
        return;
      case 'pong':
        this.leaderClock.take(message, now);
    }
  }

  private takeState(told: MusicState, since?: number): void {
    this.isAnswered = true;
    const isNews = this.isLeader
      ? this.yieldsTo(told.dj, told.rev)
      : isNewerMusicState(this.state, told) || !this.isFollowing();
    if (!isNews) return;
    const isOther = told.dj !== this.state?.dj;
    if (since !== undefined && (isOther || since > this.listsRev)) {
      this.askForMissed();
      return;
    }
    const { queue = [], wishes = [] } = this.state ?? {};
    const longer = {
      queue: withAdded(queue, told.queue),
      wishes: withAdded(wishes, told.wishes),
    };
    const state = since === undefined ? told : { ...told, ...longer };
    // Whoever leads next has to tell all of it at once.
    if (!fitsMessage({ kind: 'state', state })) return;
    if (isOther || told.t0 !== this.state?.t0) this.t0SeenAt = this.needs.now();
    this.state = state;
    this.isNewcomer = false;
    this.listsRev = told.rev;
    this.leaderHeardAt = this.needs.now();
    this.followedAt = this.leaderHeardAt;
    if (isOther) this.leaderClock.follow(told.dj);
    this.needs.onChange();
  }

  /**
   * Whoever asks a leader who was killed hears of the songs from somebody else, or would begin with none
   * and take them from all.
   */
  private remind(asker: string): void {
    const { state: known } = this;
    if (this.reminder || !known?.dj || known.dj === asker) return;
    if (known.queue.length + known.wishes.length === 0) return;
    const others = this.needs.seats().filter(({ nick }) => ![known.dj, asker].includes(nick));
    const place = inOrder(others).findIndex(({ nick }) => nick === this.needs.ownNick());
    const askedAt = this.needs.now();
    const { index, positionMs } = this.readHead();
    const state = { ...known, cur: index, pos: Math.max(0, positionMs), t0: askedAt };
    this.leaderClock.ask();
    const tell = () => {
      this.reminder = undefined;
      const isHeard = this.state?.dj === known.dj && this.leaderHeardAt > askedAt;
      if (isHeard || this.isLeader || this.remindedAt > askedAt) return;
      const { index: cur, positionMs: pos } = timelineAt(state, this.needs.now());
      const reminder = { ...state, cur, pos: Math.max(0, pos) };
      this.needs.send({ kind: 'state', state: reminder }).catch(() => {});
    };
    const answerMs = ANSWER_MS + known.queue.length * SONG_MS;
    this.reminder = setTimeout(tell, (place + 1) * answerMs);
  }

  /** It may come when this device leads already, and has songs of its own. */
  private takeReminder(told: MusicState): void {
    const now = this.needs.now();
    this.remindedAt = now;
    if (!this.isNewcomer || (this.state && !this.isLeader)) return;
    this.isNewcomer = false;
    this.isAnswered = true;
    this.t0SeenAt = now;
    if (this.state) {
      const { cur, pos, paused } = told;
      const isSilent = this.readHead().index < 0;
      const queue = withAdded(told.queue, this.state.queue);
      const wishes = withAdded(told.wishes, this.state.wishes);
      const own = { ...this.state, rev: Math.max(this.state.rev, told.rev) };
      const joined = { ...reduceMusicState(own, now, { do: 'queue', queue }), wishes };
      this.state = isSilent ? { ...joined, cur, pos, paused } : joined;
      this.listsRev = this.state.rev;
      void this.voice.tellAll();
    } else {
      this.state = told;
      this.listsRev = told.rev;
      this.leaderHeardAt = now - GONE_AFTER_MS;
      this.leaderClock.follow(told.dj);
    }
    this.needs.onChange();
  }

  private takeClaim(from: string, rev: number): void {
    const isNews = this.isLeader
      ? this.yieldsTo(from, rev)
      : rev > (this.state?.rev ?? -1) || !this.isFollowing();
    if (isNews) this.follow(from, rev);
  }

  /**
   * Revisions settle who is right when two speak at the same time. That of somebody who is gone, or has
   * told others another one, doesn't keep a device from hearing whoever leads now.
   */
  private isFollowing(): boolean {
    return this.needs.now() - this.followedAt < GONE_AFTER_MS;
  }

  /**
   * Two lead: a closed lid is enough for that. The later change counts; of two alike, the one that
   * comes first in the common order yields, and the other makes it plain.
   */
  private yieldsTo(other: string, rev: number): boolean {
    const { rev: own = 0 } = this.state ?? {};
    if (rev !== own) return rev > own;
    if (compareSeats(this.needs.ownNick(), other) < 0) return true;
    if (this.state) this.state = { ...this.state, rev: own + 1 };
    this.voice.answer();
    return false;
  }

  private follow(dj: string, rev: number): void {
    const now = this.needs.now();
    const held = this.state ?? emptyMusicState(dj, rev, now);
    const { index, positionMs } = this.readHead();
    this.state = { ...held, cur: index, pos: Math.max(0, positionMs), dj, rev };
    this.t0SeenAt = now;
    this.leaderHeardAt = dj ? now : Number.NEGATIVE_INFINITY;
    this.followedAt = this.leaderHeardAt;
    this.leaderClock.follow(dj);
    this.needs.onChange();
  }

  /** The music goes on where it is, from now on by this device's clock. */
  private lead(rev: number): void {
    const now = this.needs.now();
    const dj = this.needs.ownNick();
    const held = this.state ?? emptyMusicState(dj, rev, now);
    const head = this.readHead();
    this.state = {
      ...{ ...held, rev, dj, t0: now, cur: head.index, pos: Math.max(0, head.positionMs) },
      paused: head.index >= 0 && held.paused,
    };
    this.leaderClock.follow('');
    this.needs.onChange();
  }

  /**
   * The leader is gone without a word: the first in the common order goes on with the music, or the next
   * one when that device sleeps as well.
   */
  private inherit(): void {
    if (this.isClaiming || this.isLed || !this.state?.dj) return;
    const heirs = inOrder(this.needs.seats().filter(({ nick }) => nick !== this.state?.dj));
    const place = heirs.findIndex(({ nick }) => nick === this.needs.ownNick());
    const silentMs = this.needs.now() - this.leaderHeardAt;
    if (place < 0 || silentMs < GONE_AFTER_MS + place * HEIR_MS) return;
    this.isClaiming = true;
    this.claim()
      .catch(() => {})
      .finally(() => {
        this.isClaiming = false;
      });
  }

  private async firstAnswer(): Promise<void> {
    if (this.isAnswered) return;
    const limit = this.needs.now() + FIRST_ANSWER_MS;
    void this.ask().catch(() => {});
    while (!this.isAnswered && this.needs.now() < limit && !this.life.aborted) {
      if (this.isAlone()) break;
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    this.isAnswered = true;
  }

  /** The whole is told anew; what doesn't come is asked for after the next heartbeat. */
  private askForMissed(): void {
    const now = this.needs.now();
    if (now - this.missedAt < ANSWER_GAP_MS) return;
    this.missedAt = now;
    void this.ask().catch(() => {});
  }

  /** A cabin without others has nobody who could answer. */
  private isAlone(): boolean {
    return this.needs.seats().every(({ nick }) => nick === this.needs.ownNick());
  }
}

/** It may have been heard already. */
function withAdded<T extends { id: string }>(
  known: readonly T[],
  added: readonly T[],
): readonly T[] {
  const news = added.filter(({ id }) => known.every((one) => one.id !== id));
  return news.length > 0 ? [...known, ...news].slice(0, MUSIC_QUEUE_LIMIT) : known;
}

function inOrder(seats: readonly Seat[]): Seat[] {
  return seats.toSorted(
    (a, b) => Number(b.isDesktop) - Number(a.isDesktop) || compareSeats(a.nick, b.nick),
  );
}

/** The same on all devices, whatever language they speak. */
function compareSeats(a: string, b: string): number {
  return compareNames(a, b) || (a < b ? -1 : Number(a > b));
}
