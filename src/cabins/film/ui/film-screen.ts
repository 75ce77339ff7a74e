import { registerCallSink } from '../../../calls/audio/call-audio';
import { loudnessBeside, onLoudnessBeside } from '../../../calls/loudness';
import { useOpenCabin } from '../../session/state';
import { visitCabin } from '../../ui/visit-cabin';
import type { Film } from '../film';
import type { FilmPlayer } from '../player';
import { playReel } from '../reel';
import { useFilm } from '../store';

/** A small window that the user has closed pauses its picture, but says so a little late. */
const PAUSE_MS = 100;

/** Where the film of a cabin is seen. Its small window stays open while the user is elsewhere. */
class FilmScreen {
  readonly video = document.createElement('video');
  private readonly life = new AbortController();
  private reel = new AbortController();
  private player: FilmPlayer | null = null;

  constructor(readonly film: Film) {
    const { video, adjust } = this;
    const { signal } = this.life;
    Object.assign(video, { playsInline: true, preload: 'auto' });
    const stops = [
      registerCallSink(video),
      onLoudnessBeside(adjust),
      useOpenCabin.subscribe(adjust),
      useFilm.subscribe(({ state }, before) => {
        if (!state) this.end();
        else if (state.url !== before.state?.url) this.play();
      }),
    ];
    adjust();
    // Pressed in the small window or on a headset, it is meant for all.
    navigator.mediaSession.setActionHandler('pause', () => void film.pause().catch(() => {}));
    navigator.mediaSession.setActionHandler('play', () => void film.resume().catch(() => {}));
    const showPlace = () => useFilm.setState({ isFloating: this.isFloating });
    video.addEventListener('enterpictureinpicture', showPlace, { signal });
    video.addEventListener('leavepictureinpicture', showPlace);
    video.addEventListener('leavepictureinpicture', () => this.comeBack(), { signal });
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
      this.reel.abort();
      navigator.mediaSession.setActionHandler('pause', null);
      navigator.mediaSession.setActionHandler('play', null);
      if (this.isFloating) void document.exitPictureInPicture();
    });
    this.play();
  }

  get isOver(): boolean {
    return this.life.signal.aborted;
  }

  get isFloating(): boolean {
    return document.pictureInPictureElement === this.video;
  }

  /** From the beginning, also after something went wrong. */
  play(): void {
    this.reel.abort();
    this.reel = new AbortController();
    this.player = playReel(this.video, this.film, this.reel.signal);
  }

  end(): void {
    this.life.abort();
  }

  private readonly adjust = (): void => {
    this.video.volume = loudnessBeside('musicVolume');
    this.video.muted = useOpenCabin.getState().cabin?.isDeafened === true;
  };

  /** The small window is gone: the user wants back to the film, or to see no more of it. */
  private comeBack(): void {
    const { video, player, film } = this;
    if (video.isConnected || this.isOver || !player) return;
    const wasPaused = video.paused;
    player.isStopped = true;
    setTimeout(() => {
      const isClosed = video.paused && !wasPaused;
      player.isStopped = false;
      if (isClosed) this.end();
      else void visitCabin(film.room, 'film');
    }, PAUSE_MS);
  }
}

let screen: FilmScreen | null = null;

/** Shows the film there until it is taken down. */
export function hangFilm(place: HTMLElement, film: Film) {
  if (screen?.film !== film || screen.isOver) screen = new FilmScreen(film);
  const { video } = screen;
  const hung = screen;
  place.append(video);
  return {
    video,
    takeDown() {
      video.remove();
      if (!hung.isFloating) hung.end();
    },
  };
}

/** Fetches the film once more, or for the first time. */
export function retryFilm(): void {
  screen?.play();
}

export function isFilmMoving(): boolean {
  return screen?.video.paused === false;
}

/** Into the small window, or back from it. */
export async function toggleFilmWindow(): Promise<void> {
  if (screen?.isFloating) await document.exitPictureInPicture();
  else await screen?.video.requestPictureInPicture();
}
