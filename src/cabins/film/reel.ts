import { isAesgcmUrl } from '../../messaging/files/aesgcm-link';
import { decryptMediaToUrl } from '../../messaging/files/decrypt-media';
import { mediaRetryDelay } from '../../messaging/files/media-errors';
import { holdMedia } from '../../messaging/files/opened-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { staysOnItsServer } from '../../messaging/files/streamed-link';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { SEALED_FILM_MAX_BYTES } from './add-film';
import type { Film } from './film';
import { FilmPlayer } from './player';
import type { WatchState } from './state';
import { type FilmFile, useFilm } from './store';

type Shown = Pick<Film, 'sync' | 'isWanted' | 'mayFetch'>;

/** Fetches what the cabin watches, and shows it in a player until the end of `life`. */
export function playReel(video: HTMLVideoElement, film: Shown, life: AbortSignal): FilmPlayer {
  const { state } = film.sync;
  const player = new FilmPlayer(video, film.sync, life);
  if (!state) return player;
  const show = (file: FilmFile) => {
    if (life.aborted) return;
    player.file = file.at === 'fetching' || file.at === 'ready' ? file.at : 'lost';
    useFilm.setState({ file });
    player.look();
  };
  const release = holdMedia(state.url);
  const stop = useFilm.subscribe((now, before) => {
    if (now.state !== before.state) player.look();
  });
  const unplayable = isAesgcmUrl(state.url) ? 'film_unplayable' : 'film_not_there';
  const showFailed = () => show({ at: 'failed', text: errorText(new Failure(unplayable)) });
  video.onerror = showFailed;
  life.addEventListener('abort', () => {
    stop();
    release();
    video.onerror = null;
    video.removeAttribute('src');
    video.load();
    useFilm.setState({ file: null });
  });
  const showReady = () => {
    const durationMs = Number.isFinite(video.duration) ? video.duration * 1000 : 0;
    show({ at: 'ready', durationMs });
    film.sync.noteDuration(durationMs);
  };
  // Its sound alone would be a black box.
  const judge = () => (video.videoWidth > 0 ? showReady() : showFailed());
  video.addEventListener('loadedmetadata', judge, { signal: life });
  void findFile(film, state, life, show).then((src) => {
    if (!src || life.aborted) return;
    video.src = src;
    showReady();
  });
  return player;
}

/** Where a player finds the film; null when it won't. */
async function findFile(
  film: Shown,
  { url, mime, by }: WatchState,
  signal: AbortSignal,
  show: (file: FilmFile) => void,
): Promise<string | null> {
  const mayFetch = film.mayFetch(url, by);
  if (!isAesgcmUrl(url)) {
    const isPlayed = film.isWanted(url) || (mayFetch && (await staysOnItsServer(url, signal)));
    if (!isPlayed) show({ at: 'unasked' });
    return isPlayed ? url : null;
  }
  show({ at: 'fetching' });
  // Nobody fills the devices of all others with a link.
  const maxBytes = film.isWanted(url) ? undefined : SEALED_FILM_MAX_BYTES;
  const options = { signal, priority: true, mayFetch, maxBytes };
  for (let attempt = 0; ; attempt++) {
    try {
      return await decryptMediaToUrl(url, mime, options);
    } catch (failure) {
      if (signal.aborted) return null;
      const isLarge = mayFetch && failure instanceof UnaskedMediaError;
      const error = isLarge ? new Failure('film_too_large') : failure;
      appLog.warn('room', '[watch] film not fetched', error);
      const pause = mediaRetryDelay(error, attempt);
      if (pause === null) {
        const isUnasked = error instanceof UnaskedMediaError;
        const failure = error instanceof Failure ? error : new Failure('film_not_opened');
        show(isUnasked ? { at: 'unasked' } : { at: 'failed', text: errorText(failure) });
        return null;
      }
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}
