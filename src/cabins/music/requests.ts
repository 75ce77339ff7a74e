import { newStanzaId } from '../../chats/stanza';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { steadyNow } from '../lead/clock';
import type { Lead } from '../lead/lead';
import type { createBringers } from './bringers';
import { parseYandexMusicLink } from './links';
import {
  isAboutMusic,
  MUSIC_QUEUE_LIMIT,
  type MusicCommand,
  type MusicNews,
  type MusicState,
  type MusicTrack,
  type MusicWish,
} from './state';
import type { MusicSync } from './sync';
import type { MusicAction } from './timeline';
import { decodeMusicMessage, encodeMusicMessage, fitsMessage } from './wire';

/** Whoever presses faster than that presses by mistake. */
const COMMAND_GAP_MS = 400;
/** A line isn't always equally quick, and brings several at once. */
const COMMAND_SLACK_MS = 2000;
const REMEMBERED_COMMANDS = 64;
/** Whoever takes over may know nothing of what was wanted so shortly before. */
const UNSURE_MS = 10_000;
/** Several may take over at once. Somebody who claims the lead without end makes nobody talk. */
const MOST_REPEATS = 3;
/** Two who press within that mean the same moment. */
const SAME_MOMENT_MS = 1000;
/** Done twice, these would jump back in the song. */
const JUMPS = ['seek', 'play'];
const STEERING = [...JUMPS, 'pause', 'resume', 'stop'];
const CUE_LEAD_MS = 3000;
/** For what may still change beside the songs and wishes. */
const SPARE_BYTES = 1000;

/** What only the leader can do. */
type MusicRequest = Exclude<MusicNews, { kind: 'state' }>;

type Wanted = Omit<MusicCommand, 'id' | 'by'>;

interface RecentRequest {
  readonly request: MusicRequest;
  readonly at: number;
  readonly repeats: number;
}

interface RequestNeeds {
  readonly life: AbortSignal;
  readonly lead: Lead;
  readonly sync: MusicSync;
  readonly bringers: ReturnType<typeof createBringers>;
  /** To everybody in the cabin. */
  send(message: MusicNews): Promise<void>;
  ownNick(): string;
  /** A film wants to be heard alone. */
  isFilmOn(): boolean;
}

/** What people here want of the music: the leader does it, and everybody else asks for it. */
export class MusicRequests {
  private nextAt = 0;
  private readonly seen: string[] = [];
  /** When the next request of each device is due. */
  private readonly dueBy = new Map<string, number>();
  /** What the user has wanted lately. */
  private wanted: readonly RecentRequest[] = [];

  constructor(private readonly needs: RequestNeeds) {
    needs.lead.share({ onTakeover: () => this.repeat() }, needs.life);
  }

  /** Changes what plays; there is nothing to change where nobody leads. */
  async steer(wanted: Wanted): Promise<void> {
    if (!this.needs.lead.isLed) throw new Failure('music_off');
    await this.command(wanted);
  }

  command(wanted: Wanted): Promise<void> {
    const cmd = { ...wanted, id: newStanzaId('mc'), by: this.needs.ownNick() };
    return this.make({ kind: 'cmd', cmd });
  }

  /** Whoever finds out that the leader was killed takes over. */
  async make(request: MusicRequest): Promise<void> {
    const { lead } = this.needs;
    this.noteSteering(request);
    if (!isOneOf(JUMPS, request)) {
      this.wanted = [...this.stillUnsure(), { request, at: steadyNow(), repeats: 0 }];
    }
    if (!lead.isLeader) {
      await this.send(request);
      if (await lead.hearsLeader()) return;
      if (!(await lead.claim())) return this.send(request);
    }
    this.carryOut(request, this.needs.ownNick());
  }

  /** What was done for the user by the one who led may be unknown to whoever leads now. */
  private repeat(): void {
    this.wanted = this.stillUnsure()
      .filter(({ repeats }) => repeats < MOST_REPEATS)
      .map((one) => ({ ...one, repeats: one.repeats + 1 }));
    for (const { request } of this.wanted) void this.send(request).catch(() => {});
  }

  private stillUnsure(): readonly RecentRequest[] {
    const since = steadyNow() - UNSURE_MS;
    return this.wanted.filter(({ at }) => at > since);
  }

  /** What was wanted before somebody has steered isn't wanted any more. */
  private noteSteering(request: MusicRequest): void {
    if (!isOneOf(STEERING, request)) return;
    const since = steadyNow() - SAME_MOMENT_MS;
    this.wanted = this.wanted.filter((one) => one.at > since || !isOneOf(STEERING, one.request));
  }

  take(request: MusicRequest, from: string): void {
    const { id } = request.kind === 'cmd' ? request.cmd : request.wish;
    this.noteSteering(request);
    if (!this.needs.lead.isLeader || this.seen.includes(id)) return;
    const now = steadyNow();
    const dueAt = Math.max(now, this.dueBy.get(from) ?? now);
    if (dueAt - now > COMMAND_SLACK_MS) return;
    this.dueBy.set(from, dueAt + COMMAND_GAP_MS);
    this.seen.push(id);
    this.seen.splice(0, this.seen.length - REMEMBERED_COMMANDS);
    try {
      this.carryOut(request, from);
    } catch (error) {
      appLog.info('music', request.kind, error);
    }
  }

  /** Only for the leader. */
  change(...actions: MusicAction[]): void {
    if (!this.needs.sync.change(...actions)) throw new Failure('music_off');
  }

  private async send(request: MusicRequest): Promise<void> {
    // The leader would drop what comes too soon, and nobody would know.
    const now = steadyNow();
    const waitMs = Math.max(0, this.nextAt - now);
    this.nextAt = now + waitMs + COMMAND_GAP_MS;
    // As the others will read it.
    const said = decodeMusicMessage(encodeMusicMessage(request));
    if (said && isAboutMusic(said)) this.needs.bringers.noteRequest(said, this.needs.ownNick());
    if (waitMs > 0) await new Promise((resolve) => setTimeout(resolve, waitMs));
    await this.needs.send(request);
  }

  private carryOut(request: MusicRequest, by: string): void {
    if (request.kind === 'wish') {
      this.addWish({ ...request.wish, by });
      return;
    }
    const { id: commandId, op, pos = 0, index = 0, trackId, track, url, title } = request.cmd;
    const { queue = [] } = this.needs.sync.state ?? {};
    switch (op) {
      case 'pause':
      case 'resume':
      case 'stop':
        this.change({ do: op });
        return;
      case 'seek':
        this.change({ do: 'seek', positionMs: pos });
        return;
      case 'play':
        this.change({ do: 'play', index });
        return;
      case 'drop':
        this.change({ do: 'queue', queue: queue.filter(({ id }) => id !== trackId) });
        return;
      case 'add':
        if (track) this.addTrack({ ...track, by });
        return;
      case 'yandex':
        if (url) this.cue(`ya${commandId}`, url, title ?? '', by);
    }
  }

  private addTrack(track: MusicTrack): void {
    const { sync } = this.needs;
    const { queue = [] } = sync.state ?? {};
    if (queue.some(({ id }) => id === track.id)) return;
    const longer = [...queue, track];
    this.checkRoom({ queue: longer });
    const isSilent = sync.readHead().index < 0;
    const begin = isSilent ? [{ do: 'play', index: longer.length - 1 } as const] : [];
    const rest = isSilent && this.needs.isFilmOn() ? [{ do: 'pause' } as const] : [];
    this.change({ do: 'queue', queue: longer }, ...begin, ...rest);
  }

  private cue(id: string, url: string, title: string, by: string): void {
    const link = parseYandexMusicLink(url);
    const { state } = this.needs.sync;
    if (!link || !state || state.queue.some((track) => track.id === id)) return;
    const track: MusicTrack = {
      ...{ id, url: link.url, link: link.url, title: title || link.title },
      ...{ artist: '', durationMs: 0, by },
    };
    const queue = [...state.queue, track];
    this.checkRoom({ queue });
    const at = steadyNow() + CUE_LEAD_MS;
    this.change({ do: 'queue', queue }, { do: 'cue', index: queue.length - 1, at });
  }

  private addWish(wish: MusicWish): void {
    const held = this.needs.sync.state?.wishes ?? [];
    if (held.some(({ id }) => id === wish.id)) return;
    const wishes = [...held, wish].slice(-MUSIC_QUEUE_LIMIT);
    this.checkRoom({ wishes });
    this.change({ do: 'wishes', wishes });
  }

  /** What is too long for one message would leave all others behind without a word. */
  private checkRoom(lists: Partial<Pick<MusicState, 'queue' | 'wishes'>>): void {
    const { state } = this.needs.sync;
    if ((lists.queue?.length ?? 0) > MUSIC_QUEUE_LIMIT) throw new Failure('music_queue_full');
    if (!state || fitsMessage({ kind: 'state', state: { ...state, ...lists } }, SPARE_BYTES))
      return;
    throw new Failure('music_queue_long');
  }
}

function isOneOf(commands: readonly string[], request: MusicRequest): boolean {
  return request.kind === 'cmd' && commands.includes(request.cmd.op);
}
