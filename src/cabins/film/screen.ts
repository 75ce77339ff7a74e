import { registerCallSink } from '../../calls/audio/call-audio';
import { loudnessBeside, onLoudnessBeside } from '../../calls/loudness';
import { isAesgcmUrl } from '../../messaging/files/aesgcm-link';
import { decryptMediaToUrl } from '../../messaging/files/decrypt-media';
import { mediaRetryDelay } from '../../messaging/files/media-errors';
import { holdMedia } from '../../messaging/files/opened-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import type { Film } from './film';
import { FilmPlayer } from './player';
import type { WatchState } from './state';
import { type FilmFile, useFilm } from './store';

/** Shows the cabin's film in a player while somebody looks; gives the end of that. */
export function showFilm(video: HTMLVideoElement, film: Film): () => void {
  const screen = new AbortController();
  let reel = { url: '', life: new AbortController(), player: null as FilmPlayer | null };
  const unregister = registerCallSink(video);

  function follow() {
    const { state } = film.sync;
    if (state?.url !== reel.url) {
      reel.life.abort();
      const life = new AbortController();
      reel = { url: state?.url ?? '', life, player: null };
      if (state) reel.player = playReel(video, film, state, life.signal);
    }
    reel.player?.look();
  }

  const setVolume = () => {
    video.volume = loudnessBeside('musicVolume');
  };
  setVolume();
  const stopLoudness = onLoudnessBeside(setVolume);
  const stop = useFilm.subscribe(({ state }, before) => {
    if (state !== before.state) follow();
  });
  screen.signal.addEventListener('abort', () => {
    stop();
    stopLoudness();
    reel.life.abort();
    unregister();
  });
  follow();
  return () => screen.abort();
}

function playReel(
  video: HTMLVideoElement,
  film: Film,
  state: WatchState,
  life: AbortSignal,
): FilmPlayer {
  const player = new FilmPlayer(video, film.sync, life);
  const show = (file: FilmFile) => {
    if (life.aborted) return;
    player.file = file.at === 'fetching' || file.at === 'ready' ? file.at : 'lost';
    useFilm.setState({ file });
    player.look();
  };
  const release = holdMedia(state.url);
  video.onerror = () => {
    if (!life.aborted) show({ at: 'failed', text: errorText(new Failure('film_unplayable')) });
  };
  life.addEventListener('abort', () => {
    release();
    video.onerror = null;
    video.removeAttribute('src');
    video.load();
    useFilm.setState({ file: null });
  });
  void findFile(film, state, life, show).then((src) => {
    if (!src || life.aborted) return;
    video.src = src;
    show({ at: 'ready' });
  });
  return player;
}

/** Where the player finds the film; null when it won't. */
async function findFile(
  film: Film,
  { url, mime, by }: WatchState,
  signal: AbortSignal,
  show: (file: FilmFile) => void,
): Promise<string | null> {
  const mayFetch = film.mayFetch(url, by);
  if (!isAesgcmUrl(url)) {
    if (!mayFetch) show({ at: 'unasked' });
    return mayFetch ? url : null;
  }
  show({ at: 'fetching' });
  for (let attempt = 0; ; attempt++) {
    try {
      return await decryptMediaToUrl(url, mime, { signal, priority: true, mayFetch });
    } catch (error) {
      if (signal.aborted) return null;
      appLog.warn('room', '[watch] film not fetched', error);
      const pause = mediaRetryDelay(error, attempt);
      if (pause === null) {
        const isUnasked = error instanceof UnaskedMediaError;
        show(isUnasked ? { at: 'unasked' } : { at: 'failed', text: errorText(error) });
        return null;
      }
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
}
