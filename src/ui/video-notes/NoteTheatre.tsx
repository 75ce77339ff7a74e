import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { formatClock } from '../../kit/format-clock';
import { ModalCard } from '../../kit/ModalCard';
import { Range } from '../../kit/Range';
import { Icon } from '../../visuals/icons';
import { NoteHeader } from './NoteHeader';
import { type NotePlayer, noteOf, useNoteState } from './note-players';
import { createSeeker, durationOrZero, followTime, measureDuration } from './note-time';
import './pile.css';
import './VideoNote.css';
import './NoteTheatre.css';

const SPEED = { min: 0.5, max: 2.5, step: 0.1 };
const VOLUME = { min: 0, max: 1, step: 0.05 };
const SEEK_STEP_S = 0.05;
/** So much further than the film has come goes the slider of one of unknown length. */
const AHEAD_S = 0.25;

interface NoteTheatreProps {
  id: string;
  onClose: () => void;
}

/** A video note at large, which goes on where it is in its row, and goes on there afterwards. */
export function NoteTheatre({ id, onClose }: NoteTheatreProps) {
  const [note] = useState(() => noteOf(id));
  const placeRef = useRef<HTMLSpanElement>(null);
  const { isPlaying, speed, volume } = useNoteState(id);
  useLayoutEffect(() => {
    const place = placeRef.current;
    return place ? note?.showIn('theatre', place) : undefined;
  }, [note]);
  if (!note) return null;
  const percent = Math.round(volume * 100);
  const title = isPlaying ? 'Пауза' : 'Смотреть';
  return (
    <ModalCard label="Кака" className="note-theatre" onClose={onClose}>
      <NoteHeader onClose={onClose} />
      <button
        type="button"
        className="pile video-note"
        data-first-focus
        title={title}
        aria-label={title}
        onClick={() => void note.toggle()}
      >
        <span ref={placeRef} className="pile-inside" />
        {!isPlaying && <Icon name="play" size={32} />}
      </button>
      <NoteTimeline note={note} />
      <div className="note-sliders">
        <output>{speed.toFixed(1)}×</output>
        <Range
          aria-label="Скорость"
          {...SPEED}
          value={speed}
          onChange={({ target }) => note.setSpeed(target.valueAsNumber)}
        />
        <button type="button" title="Обычная скорость" onClick={() => note.setSpeed(1)}>
          1×
        </button>
        <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={18} />
        <Range
          aria-label="Громкость"
          {...VOLUME}
          value={volume}
          onChange={({ target }) => note.setVolume(target.valueAsNumber)}
        />
        <output>{percent}%</output>
      </div>
    </ModalCard>
  );
}

/** Where the film is. That changes all the time, so React has no part in it. */
function NoteTimeline({ note: { video, src } }: { note: NotePlayer }) {
  const sliderRef = useRef<HTMLInputElement>(null);
  const clockRef = useRef<HTMLOutputElement>(null);
  const [seeker] = useState(() => createSeeker(video));
  const [duration, setDuration] = useState(0);

  useEffect(() => {
    const owner = new AbortController();
    void measureDuration(src, owner.signal).then((measured) => {
      if (!owner.signal.aborted) setDuration(measured);
    });
    return () => owner.abort();
  }, [src]);

  const write = (position: number) => {
    const [slider, clock] = [sliderRef.current, clockRef.current];
    if (!slider || !clock) return;
    const total = durationOrZero(video.duration) || duration;
    const max = Math.max(total, position + (total ? 0 : AHEAD_S), AHEAD_S);
    slider.max = String(max);
    slider.value = String(position);
    slider.style.setProperty('--done', String(position / max));
    clock.value = `${formatClock(position)} / ${formatClock(total)}`;
  };
  useEffect(() =>
    followTime(video, () => {
      if (!seeker.isDragged) write(video.currentTime);
    }),
  );
  const endDrag = () => seeker.end();
  return (
    <div className="note-timeline">
      <input
        ref={sliderRef}
        type="range"
        className="range"
        aria-label="Перемотка"
        min={0}
        step={SEEK_STEP_S}
        defaultValue={0}
        onInput={({ currentTarget }) => {
          seeker.isDragged = true;
          write(currentTarget.valueAsNumber);
          seeker.seek(currentTarget.valueAsNumber);
        }}
        onPointerUp={endDrag}
        onPointerCancel={endDrag}
        onLostPointerCapture={endDrag}
        onBlur={endDrag}
        onKeyUp={endDrag}
      />
      <output ref={clockRef} />
    </div>
  );
}
