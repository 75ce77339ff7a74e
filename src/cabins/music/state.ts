import type { LeadMessage } from '../lead/wire';

/** A song in the queue. */
export interface MusicTrack {
  readonly id: string;
  /** A sealed file, or a link. */
  readonly url: string;
  readonly title: string;
  readonly artist: string;
  /** 0 while nobody knows. */
  readonly durationMs: number;
  /** The device that has added it, by its nick. */
  readonly by: string;
  /** Of the file. */
  readonly bytes?: number;
  /** Not played here: everybody opens it in the music service, at the same moment. */
  readonly link?: string;
}

/** A song that somebody would like to hear. */
export interface MusicWish {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly by: string;
  readonly ts: number;
}

/** What plays in a cabin: one device leads, and all others follow its clock. */
export interface MusicState {
  /** Each change of the leader raises it. */
  readonly rev: number;
  /** The leader's nick; empty when nobody leads. */
  readonly dj: string;
  /** When `cur` is at `pos`, by the leader's clock. */
  readonly t0: number;
  /** Its place in the queue, or -1. */
  readonly cur: number;
  readonly pos: number;
  readonly paused: boolean;
  readonly queue: readonly MusicTrack[];
  readonly wishes: readonly MusicWish[];
}

export const MUSIC_QUEUE_LIMIT = 40;
/** Forty of them, with all their songs, must fit into one message. */
export const LONGEST_TITLE = 100;

const COMMANDS = ['pause', 'resume', 'seek', 'play', 'stop', 'drop', 'add', 'yandex'] as const;
export type CommandName = (typeof COMMANDS)[number];

/** What somebody asks of the leader. */
export interface MusicCommand {
  readonly id: string;
  readonly by: string;
  readonly op: CommandName;
  readonly pos?: number;
  readonly index?: number;
  readonly trackId?: string;
  readonly url?: string;
  readonly title?: string;
  readonly track?: MusicTrack;
}

/** What is said of the music itself. */
export type MusicNews =
  /**
   * With `since`, queue and wishes hold only what has been added after that revision. Forty songs take a
   * slow line for seconds, and a pause doesn't wait behind them.
   */
  | { kind: 'state'; state: MusicState; since?: number }
  | { kind: 'wish'; wish: MusicWish }
  | { kind: 'cmd'; cmd: MusicCommand };

export type MusicMessage = MusicNews | LeadMessage;

export function isAboutMusic(message: MusicMessage): message is MusicNews {
  return ['state', 'wish', 'cmd'].includes(message.kind);
}

export function isCommandName(name: string): name is CommandName {
  return COMMANDS.some((command) => command === name);
}

export function emptyMusicState(dj: string, rev: number, t0: number): MusicState {
  return { rev, dj, t0, cur: -1, pos: 0, paused: false, queue: [], wishes: [] };
}
