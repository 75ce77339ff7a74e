import { useEffect, useEffectEvent } from 'react';
import { formatClock } from '../../kit/format-clock';
import { IconButton } from '../../kit/IconButton';
import { Range } from '../../kit/Range';
import { Icon } from '../../visuals/icons';
import { playerOf, showVoice, useVoiceState } from './voices';
import './VoicePlayer.css';

const SPEED = { min: 0.1, max: 3, step: 0.1 };
const VOLUME = { min: 0, max: 1, step: 0.05 };
const SEEK_STEP_S = 0.05;

interface VoicePlayerProps {
  /** Tells the message from all others of the chat. */
  id: string;
  /** The link that the message has, and the one that the page can play. */
  url: string;
  src: string;
  /** The browser doesn't know this kind of recording. */
  onUnreadable: () => void;
}

/** Plays a voice message. How fast and how loud can be chosen once it has been started. */
export function VoicePlayer({ id, url, src, onUnreadable }: VoicePlayerProps) {
  const { isPlaying, isStarted, position, total, speed, volume } = useVoiceState(id);
  const giveUp = useEffectEvent(onUnreadable);
  useEffect(() => showVoice(id, { url, src, onUnreadable: () => giveUp() }), [id, url, src]);
  const end = Math.max(total, position, 0.01);
  const percent = Math.round(volume * 100);

  return (
    <div className="voice">
      <IconButton
        className="voice-play"
        kind="primary"
        title={isPlaying ? 'Пауза' : 'Слушать'}
        icon={isPlaying ? 'pause' : 'play'}
        onClick={() => void playerOf(id)?.toggle()}
      />
      <Range
        aria-label="Позиция"
        max={end}
        step={SEEK_STEP_S}
        value={position}
        onPointerDown={() => playerOf(id)?.setSeeking(true)}
        onPointerUp={() => playerOf(id)?.setSeeking(false)}
        onPointerCancel={() => playerOf(id)?.setSeeking(false)}
        onChange={(event) => playerOf(id)?.seek(event.target.valueAsNumber)}
      />
      <span className="voice-time">
        {isStarted && `${formatClock(position)} / `}
        {formatClock(total || end)}
      </span>
      {isStarted && (
        <div className="voice-tools">
          <span title="Замедлить / ускорить">{speedLabel(speed)}</span>
          <Range
            aria-label="Скорость воспроизведения"
            title={`${speedLabel(SPEED.min)} … ${speedLabel(SPEED.max)}`}
            {...SPEED}
            value={speed}
            onChange={(event) => playerOf(id)?.setSpeed(event.target.valueAsNumber)}
          />
          <button type="button" title="Сбросить на 1×" onClick={() => playerOf(id)?.setSpeed(1)}>
            1×
          </button>
          <span title="Громкость">
            <Icon name={volume === 0 ? 'speaker-off' : 'speaker'} size={14} />
          </span>
          <Range
            aria-label="Громкость"
            title={`Громкость ${percent}%`}
            {...VOLUME}
            value={volume}
            onChange={(event) => playerOf(id)?.setVolume(event.target.valueAsNumber)}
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
