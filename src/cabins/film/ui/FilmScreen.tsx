/*
 * Shows the film with its title, its controls and a veil for whatever keeps it from running. The
 * video element belongs to React here, and showFilm is given that element together with the
 * cabin's film. Trying again means replacing the element: the veil raises a counter, and the
 * counter is the key of the picture.
 */
import { useCallback, useState } from 'react';
import { useFullscreen } from '../../../calls/ui/fullscreen';
import { Button } from '../../../kit/Button';
import { CloseButton } from '../../../kit/IconButton';
import { useDownloads } from '../../../messaging/files/downloads';
import { usePeopleNames } from '../../music/ui/people-names';
import { musicRoomManager } from '../../session/manager';
import { useOpenCabin } from '../../session/state';
import { showFilm } from '../screen';
import { useFilm } from '../store';
import { FilmControls } from './FilmControls';
import { useFilmCountdown } from './film-clock';

/** The running film, with all that is to be done about it. */
export function FilmScreen({ onClose }: { onClose: () => void }) {
  const title = useFilm(({ state }) => state?.title);
  const [isFull, toggleFull] = useFullscreen(true);
  // From 0 to 1, for example, React drops the old video and mounts a new one, which runs showFilm
  // again.
  const [tries, setTries] = useState(0);
  return (
    <section className={isFull ? 'film full' : 'film'} aria-label="Совместный просмотр">
      <Picture key={tries} />
      <Veil onRetry={() => setTries(tries + 1)} />
      <header>
        <b title={title}>{title}</b>
        <CloseButton title="Закрыть просмотр" onClick={onClose} />
      </header>
      <FilmControls isFull={isFull} onFull={toggleFull} />
    </section>
  );
}

function Picture() {
  // Whoever has deafened the cabin doesn't hear its film either.
  const isMuted = useOpenCabin(({ cabin }) => cabin?.isDeafened === true);
  // Kept the same between renders, so that muting or unmuting changes the element without
  // attaching the film anew.
  const show = useCallback((video: HTMLVideoElement) => {
    const { film } = musicRoomManager;
    return film ? showFilm(video, film) : undefined;
  }, []);
  return <video ref={show} muted={isMuted} playsInline preload="auto" />;
}

/** Why there is nothing to see yet. */
function Veil({ onRetry }: { onRetry: () => void }) {
  // All of these hooks stand before the first return, since React needs them in the same order on
  // each render.
  const file = useFilm((film) => film.file);
  const url = useFilm(({ state }) => state?.url ?? '');
  const wait = useFilm(({ state }) => state?.wait ?? '');
  const percent = useDownloads((downloads) => downloads.percent[url]);
  const [name] = usePeopleNames([wait]);
  const seconds = useFilmCountdown();

  // The cases go from what blocks this device to what holds up the cabin: consent, failure,
  // loading, then waiting. A film that is both fetching and waited for shows the loading.
  if (file?.at === 'unasked') {
    // The url is wanted first, and only then does the retry mount the new video.
    const want = () => {
      musicRoomManager.film?.want(url);
      onRetry();
    };
    return (
      <div className="film-veil">
        <p>Фильм лежит на чужом сервере. Он увидит ваш адрес в сети.</p>
        <Button kind="primary" icon="play" onClick={want}>
          Смотреть
        </Button>
      </div>
    );
  }
  if (file?.at === 'failed') {
    return (
      <div className="film-veil">
        <p>{file.text}</p>
        <Button icon="refresh" onClick={onRetry}>
          Попробовать ещё раз
        </Button>
      </div>
    );
  }
  if (file?.at === 'fetching') {
    return (
      <div className="film-veil">
        <p role="status">Открываем зашифрованный фильм…</p>
        <progress max={100} value={percent} />
      </div>
    );
  }
  // Empty when nobody is waited for. Without a name for the nick, the text speaks of the user's
  // own device.
  if (wait) {
    return (
      <div className="film-veil" role="status">
        <h3>Ждём всех</h3>
        <p>{name ?? 'Вашему устройству нужно ещё немного времени'}</p>
      </div>
    );
  }
  // At zero this gives false, which React renders as nothing.
  return seconds > 0 && <div className="film-countdown">{seconds}</div>;
}
