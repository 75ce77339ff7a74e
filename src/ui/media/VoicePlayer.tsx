import { useState } from 'react';
import { IconButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import { useVoice } from './useVoice';
import './VoicePlayer.css';

const SPEED = { min: 0.1, max: 3, step: 0.1 };
const VOLUME = { min: 0, max: 1, step: 0.05 };
const SEEK_STEP_S = 0.05;

interface VoicePlayerProps {
  src: string;
  /** The browser doesn't know this kind of recording. */
  onUnreadable: () => void;
}

/** Plays a voice message. How fast and how loud can be chosen once it has been started. */
export function VoicePlayer({ src, onUnreadable }: VoicePlayerProps) {
  const { isPlaying, position, total, audioProps, ...voice } = useVoice();
  const [hasStarted, setStarted] = useState(false);
  const [speed, setSpeed] = useState(1);
  const [volume, setVolume] = useState(1);
  const end = Math.max(total, position, 0.01);
  const percent = Math.round(volume * 100);

  function changeSpeed(value: number): void {
    setSpeed(value);
    voice.setSpeed(value);
  }

  return (
    <div className="voice">
      <audio src={src} {...audioProps} onError={onUnreadable} />
      <IconButton
        className="voice-play"
        kind="primary"
        title={isPlaying ? 'Пауза' : 'Слушать'}
        icon={isPlaying ? 'pause' : 'play'}
        onClick={() => {
          setStarted(true);
          voice.toggle();
        }}
      />
      <input
        className="voice-position"
        type="range"
        aria-label="Позиция"
        min={0}
        max={end}
        step={SEEK_STEP_S}
        value={position}
        style={{ '--done': position / end } as React.CSSProperties}
        onPointerDown={() => voice.setSeeking(true)}
        onPointerUp={() => voice.setSeeking(false)}
        onPointerCancel={() => voice.setSeeking(false)}
        onChange={(event) => voice.seek(event.target.valueAsNumber)}
      />
      <span className="voice-time">
        {hasStarted && `${clock(position)} / `}
        {clock(total || end)}
      </span>
      {hasStarted && (
        <div className="voice-tools">
          <span title="Замедлить / ускорить">{speedLabel(speed)}</span>
          <input
            type="range"
            aria-label="Скорость воспроизведения"
            title={`${speedLabel(SPEED.min)} … ${speedLabel(SPEED.max)}`}
            {...SPEED}
            value={speed}
            style={
              { '--done': (speed - SPEED.min) / (SPEED.max - SPEED.min) } as React.CSSProperties
            }
            onChange={(event) => changeSpeed(event.target.valueAsNumber)}
          />
          <button type="button" title="Сбросить на 1×" onClick={() => changeSpeed(1)}>
            1×
          </button>
          <span title="Громкость">
            <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={14} />
          </span>
          <input
            type="range"
            aria-label="Громкость"
            title={`Громкость ${percent}%`}
            {...VOLUME}
            value={volume}
            style={{ '--done': volume } as React.CSSProperties}
            onChange={({ target: { valueAsNumber } }) => {
              setVolume(valueAsNumber);
              voice.setVolume(valueAsNumber);
            }}
          />
          <span>{percent}%</span>
        </div>
      )}
    </div>
  );
}

function speedLabel(speed: number): string {
  return `${Number.isInteger(speed) ? speed : speed.toFixed(1)}×`;
}

function clock(seconds: number): string {
  if (!(Number.isFinite(seconds) && seconds >= 0)) return '0:00';
  const whole = Math.floor(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}
