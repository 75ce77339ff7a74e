/*
 * Hangs the video into the page and lays over it a veil that says why it doesn't run. The video is
 * put in by hand through a ref, outside of what React renders, while the veil is chosen from the
 * store and the film clock. Retrying and the separate window go through the film-screen module, so
 * they need no props from here.
 */
import { useCallback } from 'react';
import { Button } from '../../../kit/Button';
import { useDownloads } from '../../../messaging/files/downloads';
import { usePeopleNames } from '../../music/ui/people-names';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { useFilm } from '../store';
import { lightUp } from './ambient-light';
import { useFilmCountdown, useIsComparing, useIsFilmOver } from './film-clock';
import { hangFilm, retryFilm, toggleFilmWindow } from './film-screen';

/** The film itself, and what there is to say while it doesn't run. */
export function FilmPicture({ onNext }: Pick<VeilProps, 'onNext'>) {
  // The empty dependency list keeps this function the same between renders. A new one each time
  // would make React take the film down and hang it again on every render.
  const hang = useCallback((place: HTMLDivElement) => {
    const { film } = musicRoomManager;
    if (!film) return;
    const light = document.createElement('canvas');
    place.append(light);
    const { video, takeDown } = hangFilm(place, film);
    const darken = lightUp(light, video);
    // React runs this when the place goes away. The light is put out first, while its canvas and
    // the video are still there.
    return () => {
      darken();
      light.remove();
      takeDown();
    };
  }, []);
  const isOver = useIsFilmOver();
  // An ended film counts as still even though its state needn't be paused.
  const isStill = useFilm(({ state }) => state?.paused === true) || isOver;
  return (
    <>
      <div ref={hang} className={isStill ? 'film-picture still' : 'film-picture'} />
      <Veil isOver={isOver} onNext={onNext} />
    </>
  );
}

interface VeilProps {
  isOver: boolean;
  /** The user wants to see something else. */
  onNext: () => void;
}

/**
 * The first reason that fits wins, so the order matters. A floating film hides all the others;
 * trouble with the file goes before the clocks, and the clocks before waiting for somebody. With a
 * failed file and a held film, the user sees the failure and can retry. The countdown is last,
 * when nothing stands in the way.
 */
function Veil({ isOver, onNext }: VeilProps) {
  const file = useFilm((film) => film.file);
  const isComparing = useIsComparing();
  const isHeld = useFilm(({ state }) => Boolean(state?.wait));
  const isFloating = useFilm((film) => film.isFloating);
  if (isFloating) return <Floating />;
  if (isOver) return <Over onNext={onNext} />;
  if (file?.at === 'unasked') return <Unasked />;
  if (file?.at === 'failed') return <Failed text={file.text} />;
  if (file?.at === 'fetching') return <Fetching />;
  if (isComparing) return <Comparing />;
  return isHeld ? <Waiting /> : <Countdown />;
}

function Over({ onNext }: { onNext: () => void }) {
  return (
    <div className="film-veil">
      <Button icon="video" onClick={onNext}>
        Другой фильм
      </Button>
    </div>
  );
}

function Floating() {
  return (
    <div className="film-veil">
      <p>Фильм идёт в отдельном окошке</p>
      <Button icon="window" onClick={() => void attempt(toggleFilmWindow)}>
        Вернуть сюда
      </Button>
    </div>
  );
}

function Unasked() {
  const url = useFilm(({ state }) => state?.url ?? '');
  // The wish for this very url is passed on before the retry, as it was the lack of it that kept
  // the film unasked.
  function watch() {
    musicRoomManager.film?.want(url);
    retryFilm();
  }
  return (
    <div className="film-veil">
      <p>Фильм лежит на чужом сервере. Он увидит ваш адрес в сети.</p>
      <Button kind="primary" icon="play" onClick={watch}>
        Смотреть
      </Button>
    </div>
  );
}

function Failed({ text }: { text: string }) {
  return (
    <div className="film-veil">
      <p role="status">{text}</p>
      <Button icon="refresh" onClick={retryFilm}>
        Попробовать ещё раз
      </Button>
    </div>
  );
}

function Fetching() {
  const url = useFilm(({ state }) => state?.url ?? '');
  // Undefined until there is a number for this url; the bar then shows no set progress instead of
  // 0.
  const percent = useDownloads((downloads) => downloads.percent[url]);
  return (
    <div className="film-veil">
      <p role="status">Открываем зашифрованный фильм…</p>
      <progress className="film-fetched" aria-label="Загружено" max={100} value={percent} />
    </div>
  );
}

function Comparing() {
  return (
    <div className="film-veil">
      <p role="status">Сверяем часы. Фильм начнётся вместе со всеми.</p>
    </div>
  );
}

function Waiting() {
  const wait = useFilm(({ state }) => state?.wait ?? '');
  // An empty result is read as this device being the one that all wait for.
  const [name] = usePeopleNames([wait]);
  return (
    <div className="film-veil" role="status">
      <b>Ждём всех</b>
      <p>{name ? `Фильм загружается: ${name}` : 'Фильм загружается у вас'}</p>
    </div>
  );
}

/** As at the beginning of old films: all know that it goes on in a moment. */
function Countdown() {
  const seconds = useFilmCountdown();
  // At zero nothing lies over the picture. The key below makes a new element for each number, so
  // an animation on it would start afresh.
  if (seconds === 0) return null;
  return (
    <div key={seconds} className="film-countdown" role="timer">
      {seconds}
    </div>
  );
}
