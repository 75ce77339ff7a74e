/*
 * Draws the controls of the shared film and turns presses into calls on the cabin's film object.
 * What they show comes from the store and the film clock. The presses on the film itself go
 * through one helper, which looks up the film at that moment; only the separate window is toggled
 * without it.
 */
import { useState } from 'react';
import { IconButton } from '../../../kit/IconButton';
import { askFirst } from '../../../kit/question';
import { Range } from '../../../kit/Range';
import { MusicVolume } from '../../music/ui/MusicVolume';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import type { Film } from '../film';
import { useFilm } from '../store';
import { formatFilmTime, useFilmDuration, useFilmPosition, useIsFilmOver } from './film-clock';
import { toggleFilmWindow } from './film-screen';

/** Whoever is in the cabin may press them, and all see the same then. */
export function FilmControls() {
  // The window button needs a loaded film, and goes away while the film already floats.
  const isReady = useFilm(({ file, isFloating }) => file?.at === 'ready' && !isFloating);
  return (
    <>
      <FilmProgress />
      <FilmButton />
      <MusicVolume />
      <CloseFilm />
      {isReady && document.pictureInPictureEnabled && (
        <IconButton
          icon="picture-in-picture"
          title="В окне"
          onClick={() => void attempt(toggleFilmWindow)}
        />
      )}
    </>
  );
}

/** One press in the wrong place would take the film from everybody. */
function CloseFilm() {
  const isOver = useIsFilmOver();
  const close = async (film: Film) => {
    // A film that is over closes without a question. Otherwise nothing happens until the user has
    // agreed.
    if (isOver || (await askFirst('Закрыть фильм у всех?', 'Закрыть'))) await film.close();
  };
  return (
    <IconButton
      icon="stop"
      title="Закрыть фильм у всех"
      aria-label="Закрыть фильм"
      onClick={() => press(close)}
    />
  );
}

function FilmButton() {
  const isPaused = useFilm(({ state }) => state?.paused === true);
  const isOver = useIsFilmOver();
  // Being over goes before being paused, so an ended film offers a replay and never play or pause.
  if (isOver) {
    return (
      <IconButton icon="refresh" title="Сначала" onClick={() => press((film) => film.replay())} />
    );
  }
  return isPaused ? (
    <IconButton icon="play" title="Дальше" onClick={() => press((film) => film.resume())} />
  ) : (
    <IconButton icon="pause" title="Пауза" onClick={() => press((film) => film.pause())} />
  );
}

/** The cabin jumps when the user lets go of the slider. */
function FilmProgress() {
  const position = useFilmPosition();
  const durationMs = useFilmDuration();
  // Where the slider is being dragged to, or null while it follows the film. Dragging changes only
  // this, so the others notice nothing of it.
  const [wanted, setWanted] = useState<number | null>(null);
  // A duration of 0 means not known yet, and then there is no upper limit. With 60 000 known, a
  // position of 60 400 is shown as 60 000.
  const shown = Math.min(wanted ?? position, durationMs || Number.POSITIVE_INFINITY);
  return (
    <div className="film-progress">
      {durationMs > 0 && (
        <Range
          aria-label="Перемотка фильма"
          aria-valuetext={formatFilmTime(shown)}
          max={Math.round(durationMs)}
          step={1000}
          value={shown}
          onChange={({ target }) => setWanted(target.valueAsNumber)}
          onRelease={(positionMs) => {
            // Gives the slider back to the film's own position. The seek uses the released value,
            // so it doesn't depend on what is cleared here.
            setWanted(null);
            press((film) => film.seek(positionMs));
          }}
        />
      )}
      <span>
        {formatFilmTime(shown)}
        {durationMs > 0 && ` / ${formatFilmTime(durationMs)}`}
      </span>
    </div>
  );
}

/**
 * Does nothing when there is no film object, for instance when the cabin has closed since the last
 * render.
 */
function press(act: (film: Film) => Promise<void>): void {
  const { film } = musicRoomManager;
  if (film) void attempt(() => act(film));
}
