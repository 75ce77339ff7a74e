import { type CSSProperties, useState } from 'react';
import { IconButton } from '../../../kit/IconButton';
import { MusicVolume } from '../../music/ui/MusicVolume';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import type { Film } from '../film';
import { useFilm } from '../store';
import { formatFilmTime, useFilmPosition } from './film-clock';

interface FilmControlsProps {
  isFull: boolean;
  onFull: () => void;
}

/** Whoever is in the cabin may press them, and all see the same then. */
export function FilmControls({ isFull, onFull }: FilmControlsProps) {
  const isPaused = useFilm(({ state }) => state?.paused === true);
  return (
    <div className="film-controls">
      <Progress />
      <IconButton
        kind="primary"
        icon={isPaused ? 'play' : 'pause'}
        title={isPaused ? 'Дальше' : 'Пауза'}
        onClick={() => press((film) => (isPaused ? film.resume() : film.pause()))}
      />
      <MusicVolume />
      <IconButton
        icon={isFull ? 'window' : 'fullscreen'}
        title={isFull ? 'Обычный размер' : 'Во весь экран'}
        onClick={onFull}
      />
      <IconButton icon="stop" title="Закрыть фильм" onClick={() => press((film) => film.close())} />
    </div>
  );
}

function Progress() {
  const position = useFilmPosition();
  const durationMs = useFilm(({ state }) => state?.durationMs ?? 0);
  const [wanted, setWanted] = useState<number | null>(null);
  if (durationMs === 0) return <span className="film-time">{formatFilmTime(position)}</span>;
  const shown = Math.min(wanted ?? position, durationMs);
  const seek = () => {
    if (wanted === null) return;
    setWanted(null);
    press((film) => film.seek(wanted));
  };
  return (
    <>
      <input
        type="range"
        aria-label="Перемотка фильма"
        aria-valuetext={formatFilmTime(shown)}
        min={0}
        max={Math.round(durationMs)}
        step={1000}
        value={shown}
        style={{ '--done': shown / durationMs } as CSSProperties}
        onChange={({ target }) => setWanted(target.valueAsNumber)}
        onPointerUp={seek}
        onKeyUp={seek}
      />
      <span className="film-time">
        {formatFilmTime(shown)} / {formatFilmTime(durationMs)}
      </span>
    </>
  );
}

function press(act: (film: Film) => Promise<void>): void {
  const { film } = musicRoomManager;
  if (film) void attempt(() => act(film));
}
