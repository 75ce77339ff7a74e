import { openMediaFile } from '../../messaging/files/decrypt-media';
import { isKnownServer } from '../../messaging/files/known-server';
import { holdMedia } from '../../messaging/files/opened-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { measureDuration } from './length';
import { readMp3Frames } from './mp3';
import type { MusicTrack } from './state';
import type { LongSound } from './stream';
import { readFileTags } from './tags';

/** Decoded, ten minutes take 230 MB; what is longer is played from its file. */
const LONGEST_DECODED_MS = 10 * 60_000;
const MOST_LOADED = 3;
const FIRST_PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 5 * 60_000;

export type TrackState =
  | { at: 'loading' }
  | { at: 'loaded'; cover: string | null }
  /** It lies on a stranger's server, which is only asked when the user says so. */
  | { at: 'unasked' }
  | { at: 'failed'; text: string };

/** A song that can be played. */
export interface Song {
  readonly sound: AudioBuffer | LongSound;
  readonly durationS: number;
  readonly cover: string | null;
  release(): void;
}

interface Entry {
  state: TrackState;
  song: Song | null;
  isAsked: boolean;
  tries: number;
  retryAt: number;
}

export interface SongNeeds {
  decode(bytes: ArrayBuffer): Promise<AudioBuffer>;
  onChange(): void;
  /** The address of the person with this nick. */
  personOf(nick: string): string;
}

/** The songs that play now or soon. */
export class Songs {
  private readonly entries = new Map<string, Entry>();

  constructor(
    private readonly needs: SongNeeds,
    private readonly life: AbortSignal,
  ) {
    life.addEventListener('abort', () => {
      for (const { song } of this.entries.values()) song?.release();
      this.entries.clear();
    });
  }

  stateOf({ id }: MusicTrack): TrackState | null {
    return this.entries.get(id)?.state ?? null;
  }

  /** The song, as soon as it is here; call it as long as it is wanted. `isAsked`: by the user. */
  want(track: MusicTrack, isAsked = false): Song | null {
    const entry = this.entries.get(track.id) ?? this.add(track.id);
    entry.isAsked ||= isAsked;
    const { at } = entry.state;
    const isDue = isAsked || performance.now() >= entry.retryAt;
    const isAllowed = at === 'unasked' && this.mayFetch(track, entry);
    if ((at === 'failed' && isDue) || isAllowed) void this.load(track, entry);
    return entry.song;
  }

  /** Those that came first go, but for these. */
  trim(wanted: readonly string[]): void {
    for (const [id, { song }] of this.entries) {
      if (this.entries.size <= MOST_LOADED) return;
      if (wanted.includes(id)) continue;
      song?.release();
      this.entries.delete(id);
    }
  }

  /** Who has added the song may come into sight only later. */
  private mayFetch({ url, by }: MusicTrack, { isAsked }: Entry): boolean {
    return isAsked || isKnownServer(url, this.needs.personOf(by));
  }

  private add(id: string): Entry {
    const entry: Entry = {
      ...{ state: { at: 'failed', text: '' }, song: null },
      ...{ isAsked: false, tries: 0, retryAt: 0 },
    };
    this.entries.set(id, entry);
    return entry;
  }

  private async load(track: MusicTrack, entry: Entry): Promise<void> {
    const { id, url } = track;
    const show = (state: TrackState) => {
      entry.state = state;
      this.needs.onChange();
    };
    entry.state = { at: 'loading' };
    const release = holdMedia(url);
    try {
      const mayFetch = this.mayFetch(track, entry);
      const file = await openMediaFile(url, '', { signal: this.life, priority: true, mayFetch });
      const song = await this.open(file, release);
      if (this.entries.get(id) !== entry) {
        song.release();
        return;
      }
      entry.song = song;
      show({ at: 'loaded', cover: song.cover });
    } catch (error) {
      release();
      if (this.life.aborted || this.entries.get(id) !== entry) return;
      if (error instanceof UnaskedMediaError) {
        show({ at: 'unasked' });
        return;
      }
      appLog.warn('music', 'track load failed', { id, error });
      entry.retryAt =
        performance.now() + Math.min(FIRST_PAUSE_MS * 2 ** entry.tries, LONGEST_PAUSE_MS);
      entry.tries += 1;
      show({ at: 'failed', text: errorText(error) });
    }
  }

  private async open(file: Blob, releaseFile: () => void): Promise<Song> {
    const durationMs = await measureDuration(file);
    const { cover: picture } = await readFileTags(file);
    const isLong = durationMs > LONGEST_DECODED_MS;
    const sound = isLong ? { file, frames: await readMp3Frames(file) } : await this.decode(file);
    const cover = picture ? URL.createObjectURL(picture) : null;
    return {
      sound,
      durationS: 'file' in sound ? durationMs / 1000 : sound.duration,
      cover,
      release() {
        releaseFile();
        if (cover) URL.revokeObjectURL(cover);
      },
    };
  }

  private async decode(file: Blob): Promise<AudioBuffer> {
    const bytes = await file.arrayBuffer();
    return this.needs.decode(bytes).catch((error) => {
      throw new Failure('not_music', '', String(error));
    });
  }
}
