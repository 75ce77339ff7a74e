import { isSanePicture } from '../../kit/sane-picture';
import { openMediaFile } from '../../messaging/files/decrypt-media';
import { isKnownServer } from '../../messaging/files/known-server';
import { holdMedia } from '../../messaging/files/opened-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { isPlainWave, measureDuration } from './length';
import { readMp3Frames } from './mp3';
import type { MusicTrack } from './state';
import type { LongSound } from './stream';
import { readFileTags } from './tags';

/** Decoded, ten minutes take 230 MB; what is longer is played from its file. */
const LONGEST_DECODED_MS = 10 * 60_000;
/** So is what is larger: it would be in memory three times until it is decoded. */
const MOST_DECODED_BYTES = 32 * 1024 * 1024;
/** A song of 100 MB, sealed. */
const MOST_TRACK_BYTES = 101 * 1024 * 1024;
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
  /** Ends when nobody needs the song any more. */
  readonly life: AbortController;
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
  /** By address: what the user has agreed to fetch is that, whatever others call it later. */
  private readonly entries = new Map<string, Entry>();
  private readonly asked = new Set<string>();

  constructor(
    private readonly needs: SongNeeds,
    life: AbortSignal,
  ) {
    life.addEventListener('abort', () => this.keepOnly([]));
  }

  stateOf({ url }: MusicTrack): TrackState | null {
    return this.entries.get(url)?.state ?? null;
  }

  /** The song, as soon as it is here; call it as long as it is wanted. `isAsked`: by the user. */
  want(track: MusicTrack, isAsked = false): Song | null {
    const entry = this.entries.get(track.url) ?? this.add(track.url);
    if (isAsked) this.asked.add(track.url);
    const { at } = entry.state;
    const isDue = isAsked || performance.now() >= entry.retryAt;
    const isAllowed = at === 'unasked' && this.mayFetch(track);
    if ((at === 'failed' && isDue) || isAllowed) void this.load(track, entry);
    return entry.song;
  }

  /** It is here, and can't be played. */
  fail({ url }: MusicTrack, error: unknown): void {
    const entry = this.entries.get(url);
    if (!entry) return;
    entry.song?.release();
    entry.song = null;
    this.noteFailure(entry, error);
  }

  /** All others go, also those that are still being fetched or opened. */
  keepOnly(wanted: readonly (MusicTrack | null | undefined)[]): void {
    for (const [url, { song, life }] of this.entries) {
      if (wanted.some((track) => track?.url === url)) continue;
      this.entries.delete(url);
      life.abort();
      song?.release();
    }
  }

  /** Who has added the song may come into sight only later. */
  private mayFetch({ url, by }: MusicTrack): boolean {
    return this.asked.has(url) || isKnownServer(url, this.needs.personOf(by));
  }

  private add(url: string): Entry {
    const entry: Entry = {
      ...{ state: { at: 'failed', text: '' }, song: null, life: new AbortController() },
      ...{ tries: 0, retryAt: 0 },
    };
    this.entries.set(url, entry);
    return entry;
  }

  private async load(track: MusicTrack, entry: Entry): Promise<void> {
    const { url } = track;
    const { signal } = entry.life;
    const show = (state: TrackState) => {
      entry.state = state;
      this.needs.onChange();
    };
    entry.state = { at: 'loading' };
    const release = holdMedia(url);
    const mayFetch = this.mayFetch(track);
    const maxBytes = this.asked.has(url) ? undefined : MOST_TRACK_BYTES;
    try {
      const options = { signal, priority: true, mayFetch, maxBytes };
      const file = await openMediaFile(url, '', options);
      const song = await this.open(file, release, signal);
      if (signal.aborted) {
        song.release();
        return;
      }
      entry.song = song;
      show({ at: 'loaded', cover: song.cover });
    } catch (error) {
      release();
      if (signal.aborted) return;
      if (error instanceof UnaskedMediaError) {
        // What is too large stays so, until the user wants it all the same.
        entry.retryAt = Number.POSITIVE_INFINITY;
        const text = errorText(new Failure('track_too_large'));
        show(mayFetch ? { at: 'failed', text } : { at: 'unasked' });
        return;
      }
      this.noteFailure(entry, error);
    }
  }

  private noteFailure(entry: Entry, error: unknown): void {
    appLog.warn('music', 'song not played', error);
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** entry.tries, LONGEST_PAUSE_MS);
    entry.retryAt = performance.now() + pause;
    entry.tries += 1;
    entry.state = { at: 'failed', text: errorText(error) };
    this.needs.onChange();
  }

  private async open(file: Blob, releaseFile: () => void, signal: AbortSignal): Promise<Song> {
    const frames = await readMp3Frames(file);
    signal.throwIfAborted();
    const durationMs = await measureDuration(file, frames);
    const { cover: picture } = await readFileTags(file);
    // Other formats may say that they last a second, and fill the memory with hours of silence.
    const isTrue = frames ? frames.isWhole : await isPlainWave(file);
    const isShort = durationMs <= LONGEST_DECODED_MS && file.size <= MOST_DECODED_BYTES;
    signal.throwIfAborted();
    const sound = isTrue && isShort ? await this.decode(file) : { file, frames };
    const cover = picture ? await showable(picture) : null;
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

/** A link to the picture, unless it would fill the memory as soon as it is drawn. */
async function showable(picture: Blob): Promise<string | null> {
  const image = new Image();
  const isLoaded = new Promise((resolve) => {
    image.onload = () => resolve(true);
    image.onerror = () => resolve(false);
  });
  image.src = URL.createObjectURL(picture);
  if ((await isLoaded) && (await isSanePicture(image))) return image.src;
  URL.revokeObjectURL(image.src);
  return null;
}
