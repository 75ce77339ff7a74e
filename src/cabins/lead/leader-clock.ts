import { addClockSample, bestClockEstimate, type ClockEstimate, type ClockSample } from './clock';
import type { LeadMessage } from './wire';

/** For each listener: the leader's line takes one answer after the other, and each for a while. */
const PING_FAST_MS = 400;
const PING_FAST_COUNT = 8;
const PING_SLOW_MS = 6000;
const FORGOTTEN_MS = 20_000;
/** Such an answer has waited somewhere, and the next ones may know better. */
const ROUGH_MS = 200;
const ROUGH_COUNT = 3;

export interface ClockNeeds {
  /** To everybody in the cabin, or to one device. */
  send(message: LeadMessage, to?: string): Promise<void>;
  /** The devices in the cabin. */
  seats(): readonly unknown[];
  newId(): string;
  /** Goes on evenly, and is nobody else's. */
  now(): number;
}

/** How far the leader's clock is from this device's: asked often at first, and then now and again. */
export class LeaderClock {
  /** null until the first answer. */
  estimate: ClockEstimate | null = null;
  private leader = '';
  private samples: readonly ClockSample[] = [];
  private readonly asked = new Map<string, number>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private count = 0;

  constructor(
    private readonly needs: ClockNeeds,
    private readonly onChange: () => void,
    life: AbortSignal,
  ) {
    life.addEventListener('abort', () => this.follow(''));
  }

  /** Begins anew with another leader; with an empty nick it rests. */
  follow(leader: string): void {
    clearTimeout(this.timer);
    this.asked.clear();
    this.samples = [];
    this.estimate = null;
    this.leader = leader;
    this.count = 0;
    // All hear of a new leader in the same moment, and their answers would wait for each other.
    const spreadMs = (this.listeners() - 1) * PING_FAST_MS;
    if (leader) this.timer = setTimeout(() => this.ask(), Math.random() * spreadMs);
  }

  ask(): void {
    clearTimeout(this.timer);
    if (!this.leader) return;
    const id = this.needs.newId();
    const t1 = this.needs.now();
    for (const [old, at] of this.asked) if (t1 - at > FORGOTTEN_MS) this.asked.delete(old);
    this.asked.set(id, t1);
    this.needs.send({ kind: 'ping', id, t1 }, this.leader).catch(() => this.asked.delete(id));
    this.count += 1;
    const fastMs = this.listeners() * PING_FAST_MS;
    const pause = this.count < PING_FAST_COUNT ? fastMs : Math.max(fastMs, PING_SLOW_MS);
    // Never in step with the others: whose answer always waits is always wrong by that.
    this.timer = setTimeout(() => this.ask(), pause * (0.5 + Math.random()));
  }

  take({ id, t2, t3 }: LeadMessage & { kind: 'pong' }, t4: number): void {
    const t1 = this.asked.get(id);
    if (t1 === undefined) return;
    this.asked.delete(id);
    this.samples = addClockSample(this.samples, { t1, t2, t3, t4 });
    const best = bestClockEstimate(this.samples);
    const isRough = this.samples.length < ROUGH_COUNT && (best?.roundTripMs ?? 0) > ROUGH_MS;
    // Who has just come in would hear a wrong second, and then a jump.
    if (!isRough) this.estimate = best;
    this.onChange();
  }

  private listeners(): number {
    return Math.max(1, this.needs.seats().length - 1);
  }
}
