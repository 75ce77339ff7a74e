import type { Lead, Shared } from '../lead/lead';
import { ANSWER_GAP_MS, LeaderVoice } from './leader-voice';
import { emptyMusicState, MUSIC_QUEUE_LIMIT, type MusicNews, type MusicState } from './state';
import {
  isNewerMusicState,
  type MusicAction,
  reduceMusicState,
  SILENCE,
  type TimelineHead,
  timelineAt,
} from './timeline';
import { fitsMessage } from './wire';

/** What a leader needs for an answer, and for each song in it on the slowest line. */
const ANSWER_MS = 1000;
const SONG_MS = 100;

/** What the shared music needs from around it. */
export interface SyncNeeds {
  /** To everybody in the cabin. */
  send(message: MusicNews): Promise<void>;
  onChange(): void;
  /** Goes on evenly, and is nobody else's. */
  now(): number;
}

/** What plays in a cabin, the same for all: whoever leads there says so. All of it ends with `life`. */
export class MusicSync implements Shared {
  state: MusicState | null = null;
  private readonly voice: LeaderVoice;
  private missedAt = Number.NEGATIVE_INFINITY;
  /** Nobody has told this device of songs, and others may know some. */
  private isNewcomer = true;
  private reminder: ReturnType<typeof setTimeout> | undefined;
  private remindedAt = Number.NEGATIVE_INFINITY;
  /** When this device has heard of the present `t0`. */
  private t0SeenAt = 0;
  /** The revision in which queue and wishes changed last, or in which all of them were heard. */
  private listsRev = -1;
  /** Who has told them last: another leader may not know all of them, or know others. */
  private listsBy = '';

  constructor(
    private readonly needs: SyncNeeds,
    private readonly lead: Lead,
    life: AbortSignal,
  ) {
    const led = () =>
      this.state && lead.isLeader ? { state: this.state, listsRev: this.listsRev } : null;
    this.voice = new LeaderVoice(needs, led, life);
    lead.share(this, life);
    life.addEventListener('abort', () => clearTimeout(this.reminder));
  }

  /** Where the queue stands now: by the common time, or about there until it is known. */
  readHead(): TimelineHead {
    return this.headAt(this.lead.now());
  }

  /** Only the leader changes the state; false for all others. */
  change(...actions: readonly MusicAction[]): boolean {
    if (!this.state || !this.lead.isLeader) return false;
    const now = this.needs.now();
    const before = this.state;
    const since = this.listsRev;
    const state = actions.reduce((held, action) => reduceMusicState(held, now, action), before);
    this.state = state;
    this.lead.raise(state.rev);
    if (state.queue !== before.queue || state.wishes !== before.wishes) {
      this.listsRev = state.rev;
      this.listsBy = state.dj;
    }
    this.needs.onChange();
    void this.voice.tellChange(before, state, since);
    return true;
  }

  /** What plays, as somebody tells it. */
  take({ state, since }: MusicNews & { kind: 'state' }, from: string): void {
    this.lead.hear(from);
    if (state.dj === from) this.takeState(state, since);
    else if (since === undefined) this.takeReminder(state);
  }

  answer(asker: string): void {
    if (this.lead.isLeader) this.voice.answer();
    else this.remind(asker);
  }

  onChange(): void {
    this.needs.onChange();
  }

  /** The music goes on where it is. */
  changeClock(before: number | null): void {
    const { leader: dj, revision: rev, isLeader } = this.lead;
    const now = this.needs.now();
    const { index, positionMs } = this.headAt(before);
    const held = this.state ?? emptyMusicState(dj, rev, now);
    const here = { ...held, cur: index, pos: Math.max(0, positionMs), dj, rev };
    this.state = isLeader ? { ...here, t0: now, paused: index >= 0 && held.paused } : here;
    this.t0SeenAt = now;
  }

  tellLead(): Promise<void> {
    return this.voice.tellLead();
  }

  insist(): void {
    if (this.state) this.state = { ...this.state, rev: this.lead.revision };
    this.voice.answer();
  }

  private headAt(time: number | null): TimelineHead {
    const { state } = this;
    if (!state) return SILENCE;
    const sinceMs = state.dj ? this.needs.now() - this.t0SeenAt : 0;
    return timelineAt(state, time ?? state.t0 + sinceMs);
  }

  private takeState(told: MusicState, since?: number): void {
    const { lead, state: held } = this;
    lead.noteAnswer();
    if (!lead.believes(told.dj, told.rev, isNewerMusicState(held, told))) return;
    const isOther = told.dj !== held?.dj;
    const knowsLists = (since ?? 0) < this.listsRev && this.listsBy === told.dj;
    if (since !== undefined && (isOther || !(knowsLists || since === this.listsRev))) {
      this.askForMissed();
      return;
    }
    const { queue = [], wishes = [] } = held ?? {};
    const longer = {
      queue: withAdded(queue, told.queue),
      wishes: withAdded(wishes, told.wishes),
    };
    const state = since === undefined ? told : { ...told, ...longer };
    // Whoever leads next has to tell all of it at once.
    if (!fitsMessage({ kind: 'state', state })) return;
    if (isOther || told.t0 !== held?.t0) this.t0SeenAt = this.needs.now();
    this.state = state;
    this.isNewcomer = false;
    this.listsRev = told.rev;
    this.listsBy = told.dj;
    lead.heed(told.dj, told.rev);
  }

  /**
   * Whoever asks a leader who was killed hears of the songs from somebody else, or would begin with none
   * and take them from all.
   */
  private remind(asker: string): void {
    const { state: known, lead } = this;
    if (this.reminder || !known?.dj || known.dj === asker) return;
    if (known.queue.length + known.wishes.length === 0) return;
    const place = lead.placeAmong([known.dj, asker]);
    const askedAt = this.needs.now();
    const { index, positionMs } = this.readHead();
    const state = { ...known, cur: index, pos: Math.max(0, positionMs), t0: askedAt };
    lead.compareClocks();
    const tell = () => {
      this.reminder = undefined;
      const isHeard = lead.leader === known.dj && lead.heardAt > askedAt;
      if (isHeard || lead.isLeader || this.remindedAt > askedAt) return;
      const { index: cur, positionMs: pos } = timelineAt(state, this.needs.now());
      const reminder = { ...state, cur, pos: Math.max(0, pos) };
      this.needs.send({ kind: 'state', state: reminder }).catch(() => {});
    };
    const answerMs = ANSWER_MS + known.queue.length * SONG_MS;
    this.reminder = setTimeout(tell, (place + 1) * answerMs);
  }

  /** It may come when this device leads already, and has songs of its own. */
  private takeReminder(told: MusicState): void {
    const { lead } = this;
    const now = this.needs.now();
    this.remindedAt = now;
    if (!this.isNewcomer || (this.state && !lead.isLeader)) return;
    this.isNewcomer = false;
    lead.noteAnswer();
    this.t0SeenAt = now;
    if (!this.state) {
      this.state = told;
      this.listsRev = told.rev;
      lead.remember(told.dj, told.rev);
      return;
    }
    const { cur, pos, paused } = told;
    const isSilent = this.readHead().index < 0;
    const queue = withAdded(told.queue, this.state.queue);
    const wishes = withAdded(told.wishes, this.state.wishes);
    const own = { ...this.state, rev: Math.max(this.state.rev, told.rev) };
    const joined = { ...reduceMusicState(own, now, { do: 'queue', queue }), wishes };
    this.state = isSilent ? { ...joined, cur, pos, paused } : joined;
    this.listsRev = this.state.rev;
    lead.raise(this.state.rev);
    void this.voice.tellAll();
    this.needs.onChange();
  }

  /** The whole is told anew; what doesn't come is asked for after the next heartbeat. */
  private askForMissed(): void {
    const now = this.needs.now();
    if (now - this.missedAt < ANSWER_GAP_MS) return;
    this.missedAt = now;
    void this.lead.ask().catch(() => {});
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
