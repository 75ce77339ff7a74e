import { addOpenedMedia } from '../../messaging/files/opened-media';
import { uploadSealed } from '../../messaging/files/upload-sealed';
import { Failure } from '../../platform/failure';
import { lookInto, readPlayable } from '../music/length';
import type { FilmToOpen } from './state';

const WATCH_FILE_MAX_BYTES = 100 * 1024 * 1024;
/** Sealed it is a little larger. */
export const SEALED_FILM_MAX_BYTES = WATCH_FILE_MAX_BYTES + 1024;
/** What takes longer to say what it is may be a film all the same. */
const LOOK_LIMIT_MS = 8000;

/** Seals a film and puts it where the others can fetch it. What doesn't play here never leaves. */
export async function uploadFilm(
  file: File,
  life: AbortSignal,
  onProgress: (percent: number) => void,
): Promise<FilmToOpen> {
  if (file.size > WATCH_FILE_MAX_BYTES) throw new Failure('film_too_large');
  const { durationMs, isSeen } = await readPlayable(file).catch(() => ({
    ...{ durationMs: 0, isSeen: false },
  }));
  if (!isSeen) throw new Failure('film_unplayable');
  life.throwIfAborted();
  const { link: url, getUrl } = await uploadSealed(file, { signal: life, onProgress });
  // Links to sealed files always lead there.
  if (!getUrl.startsWith('https:')) throw new Failure('film_server_open');
  // Nobody has to fetch what lies here.
  addOpenedMedia(url, file);
  return { url, title: file.name.replace(/\.\w{2,4}$/, ''), mime: typeOf(file), durationMs };
}

/** How long the film behind a link is, 0 when that isn't known soon. Fails for what is none. */
export async function measureLink(url: string): Promise<number> {
  const limit = AbortSignal.timeout(LOOK_LIMIT_MS);
  const found = await lookInto(
    url,
    ({ videoWidth, seekable }, durationMs) => ({
      durationMs,
      isSeen: videoWidth > 0,
      canJump: seekable.length > 0 && seekable.end(0) > 0,
    }),
    limit,
  ).catch(() => null);
  if (!found && limit.aborted) return 0;
  if (!found?.isSeen) throw new Failure('film_not_there');
  if (!found.canJump) throw new Failure('film_without_jumps');
  return found.durationMs;
}

function typeOf({ type, name }: File): string {
  if (type.startsWith('video/')) return type;
  return /\.webm$/i.test(name) ? 'video/webm' : 'video/mp4';
}
