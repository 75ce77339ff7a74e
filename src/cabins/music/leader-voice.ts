import type { MusicNews, MusicState } from './state';

/** Somebody may have missed a change. */
const HEARTBEAT_MS = 20_000;
/** So long after a new leader all know the time. */
const SETTLED_MS = 8000;
/** Forty songs for all: who asks sooner than that after the last answer shares the next one. */
export const ANSWER_GAP_MS = 2000;

interface VoiceNeeds {
  /** To everybody in the cabin. */
  send(message: MusicNews): Promise<void>;
  now(): number;
}

interface Led {
  readonly state: MusicState;
  /** The revision in which songs and wishes have changed last. */
  readonly listsRev: number;
}

/** Tells the others what plays, as long as this device leads: seldom all of it, often only the place. */
export class LeaderVoice {
  private answerTimer: ReturnType<typeof setTimeout> | undefined;
  private answeredAt = Number.NEGATIVE_INFINITY;
  private settled: ReturnType<typeof setTimeout> | undefined;
  private ledAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly needs: VoiceNeeds,
    /** null while somebody else leads. */
    private readonly led: () => Led | null,
    private readonly life: AbortSignal,
  ) {
    const heartbeat = setInterval(() => void this.tellPlace(), HEARTBEAT_MS);
    life.addEventListener('abort', () => {
      clearInterval(heartbeat);
      clearTimeout(this.answerTimer);
      clearTimeout(this.settled);
    });
  }

  async tellAll(): Promise<void> {
    const led = this.led();
    if (!led) return;
    this.answeredAt = this.needs.now();
    await this.tell(led.state);
  }

  /** All know the songs, and compare their clocks first: forty songs would keep the line from that. */
  async tellLead(): Promise<void> {
    clearTimeout(this.settled);
    this.settled = setTimeout(() => void this.tellAll(), SETTLED_MS);
    const now = this.needs.now();
    const isSoon = now - this.ledAt < ANSWER_GAP_MS;
    this.ledAt = now;
    // Somebody hands the lead to and fro.
    if (isSoon) this.answer();
    else await this.tellPlace();
  }

  /** Of songs and wishes only those that are new since then, unless the others have changed too. */
  async tellChange(before: MusicState, state: MusicState, since: number): Promise<void> {
    const queue = addedTo(before.queue, state.queue);
    const wishes = addedTo(before.wishes, state.wishes);
    await (queue && wishes ? this.tell({ ...state, queue, wishes }, since) : this.tellAll());
  }

  /** Tells everything to all, once for whoever asks meanwhile. */
  answer(): void {
    if (!this.led()) return;
    const waitMs = this.answeredAt + ANSWER_GAP_MS - this.needs.now();
    this.answerTimer ??= setTimeout(
      () => {
        this.answerTimer = undefined;
        void this.tellAll();
      },
      Math.max(0, waitMs),
    );
  }

  private async tellPlace(): Promise<void> {
    const led = this.led();
    if (led) await this.tell({ ...led.state, queue: [], wishes: [] }, led.listsRev);
  }

  private async tell(state: MusicState, since?: number): Promise<void> {
    if (this.life.aborted) return;
    const short = since !== undefined && { since };
    // The next heartbeat repeats what didn't leave.
    await this.needs.send({ kind: 'state', state, ...short }).catch(() => {});
  }
}

/** null when more has changed than the end of the list. */
function addedTo<T>(before: readonly T[], after: readonly T[]): readonly T[] | null {
  return before.every((one, index) => one === after[index]) ? after.slice(before.length) : null;
}
