import { rateLimit } from '../../common/rate-limit';
import { compareNames } from '../../common/text';
import type { ClockEstimate } from './clock';
import { type ClockNeeds, LeaderClock } from './leader-clock';
import { type LeadMessage, revisionAfter } from './wire';

const WATCH_MS = 6000;
/** A killed program doesn't say that it has ended. */
const GONE_AFTER_MS = 30_000;
/** So long whoever wants something waits for a sign of life. Forty songs may be before it on the line. */
const SIGN_OF_LIFE_MS = 5000;
/** Which each heir has to begin, on whatever line. */
const HEIR_MS = 15_000;
/** What goes on already comes before any wish to lead. */
const FIRST_ANSWER_MS = 3000;
/** More than a leader does at once who comes back and finds what was asked of him meanwhile. */
const MISSED_CHANGES = 1000;
/** Whoever follows compares the clocks more often than that. */
const COMPARED_MS = 20_000;
/** Nobody has more to ask, also when another device takes over while they press one thing after another. */
const MOST_QUESTIONS = 20;
const QUESTIONS_MS = 4000;

/** A device in the cabin. */
export interface Seat {
  readonly nick: string;
  /** Phones sleep. */
  readonly isDesktop: boolean;
}

/** What the lead needs from around it. */
export interface LeadNeeds extends ClockNeeds {
  ownNick(): string;
  seats(): readonly Seat[];
}

/** Whose clock counts in the cabin, and by how much it is ahead; null while that isn't known. */
export interface Leader {
  readonly nick: string;
  readonly offsetMs: number | null;
}

/** Something that the devices in a cabin do together, by the clock of the one that leads. */
export interface Shared {
  /** The leader, or what is known of their clock, has changed. */
  onChange?(): void;
  /** Comes before that: another clock counts from now on, and until now the time was this. */
  changeClock?(before: number | null): void;
  /** Another device leads, and may have missed what was asked of the one before. */
  onTakeover?(): void;
  /** A device asks what goes on. */
  answer?(asker: string): void;
  /** This device leads: the others should know what goes on. */
  tellLead?(): Promise<void>;
  /** Somebody else believed to lead: what goes on here counts, with the next revision. */
  insist?(): void;
}

/**
 * Which of the devices in a cabin leads, and how far its clock is from this one's. All of it ends with
 * `life`.
 */
export class Lead {
  /** The nick of whoever leads; empty when nobody does. */
  leader = '';
  /** Each change of the leader raises it; -1 as long as nothing is known. */
  revision = -1;
  /** When the leader has said something last. */
  heardAt = 0;
  private readonly leaderClock: LeaderClock;
  private readonly shared = new Set<Shared>();
  /** When each of the others has compared the clocks lately. */
  private readonly askedBy = new Map<string, readonly number[]>();
  /** When something last counted that a leader has told. */
  private followedAt = Number.NEGATIVE_INFINITY;
  private askedAt: number;
  private isAnswered = false;
  private isClaiming = false;

  constructor(
    private readonly needs: LeadNeeds,
    private readonly life: AbortSignal,
  ) {
    this.askedAt = needs.now();
    this.leaderClock = new LeaderClock(needs, () => this.tellChange(), life);
    const watch = setInterval(() => this.inherit(), WATCH_MS);
    life.addEventListener('abort', () => clearInterval(watch));
  }

  /** Until the signal this goes by the leader's clock as well. */
  share(shared: Shared, until: AbortSignal): void {
    this.shared.add(shared);
    until.addEventListener('abort', () => this.shared.delete(shared));
  }

  /** Also called each second, since much follows from the time alone. */
  tellChange(): void {
    for (const one of this.shared) one.onChange?.();
  }

  get isLeader(): boolean {
    return this.leader !== '' && this.leader === this.needs.ownNick();
  }

  /** Somebody leads, and is still there. */
  get isLed(): boolean {
    if (this.isLeader) return true;
    return this.leader !== '' && this.needs.now() - this.heardAt < GONE_AFTER_MS;
  }

  /** Whoever leads and is there. */
  get known(): Leader | null {
    if (this.isLeader) return { nick: this.leader, offsetMs: 0 };
    return this.isLed ? { nick: this.leader, offsetMs: this.clock?.offsetMs ?? null } : null;
  }

  /** Something may go on already, and nobody has said so yet. */
  get isAsking(): boolean {
    const isWaiting = this.needs.now() - this.askedAt < FIRST_ANSWER_MS;
    return isWaiting && !this.isAnswered && !this.isAlone();
  }

  /** null for the leader, and until the first answer. */
  get clock(): ClockEstimate | null {
    return this.leaderClock.estimate;
  }

  /** The time that counts for all; null while this device doesn't know it. */
  now(): number | null {
    if (this.isLeader) return this.needs.now();
    return this.clock && this.needs.now() + this.clock.offsetMs;
  }

  /** The same moment by this device's clock. */
  ownTime(leaderTime: number): number {
    return leaderTime - (this.isLeader ? 0 : (this.clock?.offsetMs ?? 0));
  }

  /** What goes on there; asked after coming in and after each break of the line. */
  async ask(): Promise<void> {
    this.askedAt = this.needs.now();
    // The others don't know what has changed here meanwhile.
    if (this.isLeader) this.answer(this.leader);
    await this.needs.send({ kind: 'state-req' });
  }

  /** Takes the lead where nobody has it. false when somebody does. */
  async claim(): Promise<boolean> {
    await this.firstAnswer();
    if (this.isLeader) return true;
    if (this.isLed || this.life.aborted) return false;
    this.begin(revisionAfter(Math.max(0, this.revision), this.leader ? MISSED_CHANGES : 1));
    await this.needs.send({ kind: 'claim', rev: this.revision });
    await this.tellLead();
    return this.isLeader;
  }

  /** Whether the leader is still there. One who was killed isn't waited for any longer. */
  async hearsLeader(): Promise<boolean> {
    const askedAt = this.needs.now();
    const { leader } = this;
    const isSame = () => this.leader === leader && !this.life.aborted;
    this.compareClocks();
    while (isSame() && this.heardAt <= askedAt) {
      if (this.needs.now() - askedAt > SIGN_OF_LIFE_MS) {
        this.heardAt = askedAt - GONE_AFTER_MS;
        return false;
      }
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    return isSame();
  }

  /** Its answer is a sign of life as well. */
  compareClocks(): void {
    this.leaderClock.ask();
  }

  /** Gives the lead to a device; to nobody with an empty nick. */
  async handOver(to: string): Promise<void> {
    if (!this.isLeader) return;
    const rev = revisionAfter(this.revision);
    await this.needs.send({ kind: 'handover', to, rev });
    this.follow(to, rev);
  }

  /**
   * Who should lead when this device goes: computers before phones, in an order that all share. Some only
   * talk here, and share what goes on in another cabin.
   */
  successor(): string {
    const others = this.needs.seats().filter(({ nick }) => nick !== this.needs.ownNick());
    const since = this.needs.now() - COMPARED_MS;
    const sharing = others.filter(
      ({ nick }) => (this.askedBy.get(nick)?.at(-1) ?? Number.NEGATIVE_INFINITY) > since,
    );
    return inOrder(sharing.length > 0 ? sharing : others)[0]?.nick ?? '';
  }

  /** How many of the others come before this device, without those who are left out. */
  placeAmong(leftOut: readonly string[]): number {
    const others = this.needs.seats().filter(({ nick }) => !leftOut.includes(nick));
    return inOrder(others).findIndex(({ nick }) => nick === this.needs.ownNick());
  }

  /** Whatever the leader says is a sign of life. */
  hear(from: string): void {
    if (from === this.leader) this.heardAt = this.needs.now();
  }

  take(message: LeadMessage, from: string): void {
    const now = this.needs.now();
    this.hear(from);
    switch (message.kind) {
      case 'state-req':
        this.answer(from);
        return;
      case 'claim': {
        const { rev } = message;
        if (!this.believes(from, rev, rev > this.revision)) return;
        this.follow(from, rev);
        this.tellTakeover();
        return;
      }
      case 'handover':
        if (from !== this.leader) return;
        if (message.to === this.needs.ownNick()) {
          this.begin(message.rev);
          void this.tellLead();
        } else {
          this.follow(message.to, message.rev);
          // Nobody has that name, and so whoever leads next is heard at once.
          const isThere = this.needs.seats().some(({ nick }) => nick === message.to);
          if (!isThere) this.followedAt = Number.NEGATIVE_INFINITY;
        }
        return;
      case 'ping': {
        if (!this.isLeader) return;
        const asked = this.askedBy.get(from) ?? [];
        const counted = rateLimit(asked, now, QUESTIONS_MS, MOST_QUESTIONS);
        if (!counted) return;
        this.askedBy.set(from, counted);
        void this.needs
          .send({ kind: 'pong', id: message.id, t1: message.t1, t2: now, t3: now }, from)
          .catch(() => {});
        return;
      }
      case 'pong':
        this.leaderClock.take(message, now);
    }
  }

  /**
   * Whether it counts what somebody says who believes to lead. Revisions settle who is right when two
   * speak at the same time. That of somebody who is gone, or has told others another one, doesn't keep a
   * device from hearing whoever leads now.
   */
  believes(from: string, rev: number, isNews: boolean): boolean {
    if (this.isLeader) return this.yieldsTo(from, rev);
    return isNews || this.needs.now() - this.followedAt >= GONE_AFTER_MS;
  }

  /** Somebody leads who has told what goes on, and `believes` has agreed. */
  heed(leader: string, rev: number): void {
    this.heardAt = this.needs.now();
    this.followedAt = this.heardAt;
    const isOther = leader !== this.leader;
    this.note(leader, rev);
    if (isOther) this.tellTakeover();
  }

  /** Others say who has led here, and that device is silent. */
  remember(leader: string, rev: number): void {
    this.heardAt = this.needs.now() - GONE_AFTER_MS;
    this.note(leader, rev);
  }

  /** Somebody has said what goes on. */
  noteAnswer(): void {
    this.isAnswered = true;
  }

  /** This device leads, and has changed something. */
  raise(rev: number): void {
    this.revision = rev;
  }

  private note(leader: string, rev: number): void {
    const isOther = leader !== this.leader;
    this.leader = leader;
    this.revision = rev;
    if (isOther) this.leaderClock.follow(leader);
    this.tellChange();
  }

  /**
   * Two lead: a closed lid is enough for that. The later change counts; of two alike, the one that
   * comes first in the common order yields, and the other makes it plain.
   */
  private yieldsTo(other: string, rev: number): boolean {
    if (rev !== this.revision) return rev > this.revision;
    if (compareSeats(this.needs.ownNick(), other) < 0) return true;
    this.revision = revisionAfter(this.revision);
    for (const one of this.shared) one.insist?.();
    return false;
  }

  private follow(leader: string, rev: number): void {
    const before = this.now();
    this.leader = leader;
    this.revision = rev;
    this.heardAt = leader ? this.needs.now() : Number.NEGATIVE_INFINITY;
    this.followedAt = this.heardAt;
    this.leaderClock.follow(leader);
    this.changeClock(before);
  }

  private begin(rev: number): void {
    const before = this.now();
    this.leader = this.needs.ownNick();
    this.revision = rev;
    this.leaderClock.follow('');
    this.changeClock(before);
  }

  private changeClock(before: number | null): void {
    for (const one of this.shared) one.changeClock?.(before);
    this.tellChange();
  }

  private answer(asker: string): void {
    for (const one of this.shared) one.answer?.(asker);
  }

  private tellTakeover(): void {
    for (const one of this.shared) one.onTakeover?.();
  }

  private async tellLead(): Promise<void> {
    await Promise.all([...this.shared].map((one) => one.tellLead?.()));
  }

  /**
   * The leader is gone without a word: the first in the common order goes on, or the next one when that
   * device sleeps as well.
   */
  private inherit(): void {
    if (this.isClaiming || this.isLed || !this.leader) return;
    const place = this.placeAmong([this.leader]);
    const silentMs = this.needs.now() - this.heardAt;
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

  /** A cabin without others has nobody who could answer. */
  private isAlone(): boolean {
    return this.needs.seats().every(({ nick }) => nick === this.needs.ownNick());
  }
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
