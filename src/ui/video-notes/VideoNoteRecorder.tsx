import { type CSSProperties, type ReactNode, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { silence } from '../../media/own/one-sound';
import { detectPlatform } from '../../platform/detect';
import { Icon, type IconName } from '../../visuals/icons';
import { NoteHeader } from './NoteHeader';
import { createNoteCamera, type NoteCamera } from './note-camera';
import { createNoteFilm, VIDEO_NOTE_MAX_SECONDS } from './note-film';
import { createStageGestures } from './stage-gestures';
import './pile.css';
import './VideoNoteRecorder.css';

interface VideoNoteRecorderProps {
  onClose: () => void;
  onRecorded: (film: Blob) => void;
}

/** Films a video note. Camera and microphone are open as long as it is shown, whoever ends that. */
export function VideoNoteRecorder({ onClose, onRecorded }: VideoNoteRecorderProps) {
  const [camera] = useState(createNoteCamera);
  const [film] = useState(() => createNoteFilm(onRecorded));
  const [owner] = useState(() => new AbortController());
  const { phase, stream, trouble, torch, hasSound } = camera.use();
  const { phase: filmPhase, seconds, trouble: filmTrouble } = film.use();

  useEffect(() => {
    silence();
    void camera.open(owner.signal);
    return () => owner.abort();
  }, [camera, owner]);

  const isFilming = filmPhase !== 'idle';
  useEffect(() => camera.setFilming(isFilming), [camera, isFilming]);
  // Who has put the window away doesn't mean to be filmed, and the end of a minute would send it.
  useEffect(() => {
    if (filmPhase !== 'recording') return;
    const rest = () => document.hidden && film.togglePause();
    document.addEventListener('visibilitychange', rest);
    return () => document.removeEventListener('visibilitychange', rest);
  }, [film, filmPhase]);

  const isOver = filmPhase === 'broken' || filmPhase === 'finishing';
  const canFlip = stream !== null && phase !== 'opening' && phase !== 'flipping' && !isOver;
  const isSilentFilm = isFilming && stream?.getAudioTracks().length === 0;
  const advice = filmTrouble || trouble;
  const timer = torch === 'missing' ? `${seconds}с / ${VIDEO_NOTE_MAX_SECONDS}с` : `${seconds}с`;

  return (
    <ModalCard label="Кака" className="note-recorder" onClose={onClose} ignoresPressBeside>
      <NoteHeader onClose={onClose} />
      <NoteStage
        camera={camera}
        done={seconds / VIDEO_NOTE_MAX_SECONDS}
        onRetry={() => void camera.open(owner.signal)}
      >
        <output className={`note-timer ${filmPhase}`} aria-live="off">
          {timer}
        </output>
      </NoteStage>
      <p className="note-trouble" role="status">
        {phase !== 'failed' && advice}
      </p>
      <div className="note-tools">
        <Tool
          icon="camera-flip"
          label="Поменять"
          title="Поменять камеру"
          disabled={!canFlip}
          onClick={() => void camera.flip()}
        />
        {torch !== 'missing' && (
          <Tool
            icon="star"
            label="Вспышка"
            title={torch === 'on' ? 'Выключить вспышку' : 'Вспышка'}
            aria-pressed={torch === 'on'}
            onClick={() => void camera.toggleTorch()}
          />
        )}
        <Tool
          icon={hasSound ? 'mic' : 'mic-off'}
          label={hasSound ? 'Микрофон' : 'Без звука'}
          title={
            hasSound
              ? 'Микрофон вкл. Звук из наушников система не отдаёт'
              : 'Микрофон выкл – музыка в наушниках не глушится'
          }
          disabled={isSilentFilm || isOver}
          onClick={() => void camera.toggleSound()}
        />
        <Tool
          icon="mirror"
          label="Отзеркалить"
          title="Отзеркалить превью"
          onClick={camera.mirror}
        />
      </div>
      <div className="note-actions">
        {isFilming && (
          <Button
            icon={filmPhase === 'paused' ? 'play' : 'pause'}
            title="Пауза не обрывает запись – продолжится тем же файлом"
            disabled={isOver}
            onClick={film.togglePause}
          >
            {filmPhase === 'paused' ? 'Продолжить' : 'Пауза'}
          </Button>
        )}
        <button
          type="button"
          className="note-record"
          data-first-focus
          aria-label="Запись"
          title="Запись"
          disabled={isFilming || phase !== 'ready'}
          onClick={() => stream && film.start(stream, owner.signal)}
        />
        {isFilming && (
          <Button
            kind="primary"
            icon="send"
            disabled={filmPhase === 'finishing'}
            onClick={() => void film.finish()}
          >
            Отправить
          </Button>
        )}
      </div>
      <Button className="note-cancel" onClick={onClose}>
        Отмена
      </Button>
    </ModalCard>
  );
}

interface NoteStageProps {
  camera: NoteCamera;
  /** How much of the longest film there is. */
  done: number;
  onRetry: () => void;
  children: ReactNode;
}

/** What the camera sees, in the shape that others will see it in. */
function NoteStage({ camera, done, onRetry, children }: NoteStageProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const [gestures] = useState(() => createStageGestures(camera));
  const { phase, stream, trouble, isMirrored, zoom, isZoomShown } = camera.use();

  useEffect(() => {
    const video = videoRef.current;
    if (!video) return;
    video.srcObject = stream;
    // It also begins by itself.
    video.play().catch(() => undefined);
    return () => {
      video.srcObject = null;
    };
  }, [stream]);

  return (
    <div className="note-stage">
      <div
        {...gestures}
        className={isMirrored ? 'pile mirrored' : 'pile'}
        style={{ '--done': `${done * 100}%` } as CSSProperties}
      >
        <div className="pile-inside">
          <video ref={videoRef} muted playsInline autoPlay />
        </div>
      </div>
      {(phase === 'opening' || phase === 'flipping') && <p className="note-wait">Камера…</p>}
      {isZoomShown && zoom && <p className="note-zoom-badge">{zoom.value.toFixed(1)}x</p>}
      {zoom && detectPlatform() !== 'desktop' && (
        <input
          type="range"
          aria-label="Приближение"
          {...zoom}
          onChange={({ target }) => camera.setZoom(target.valueAsNumber)}
        />
      )}
      {phase === 'failed' ? (
        <div className="note-failure">
          <p role="alert">{trouble}</p>
          <Button onClick={onRetry}>Попробовать снова</Button>
        </div>
      ) : (
        children
      )}
    </div>
  );
}

interface ToolProps extends React.ComponentProps<'button'> {
  icon: IconName;
  label: string;
  title: string;
}

function Tool({ icon, label, ...button }: ToolProps) {
  return (
    <button type="button" className="note-tool" {...button}>
      <Icon name={icon} size={22} />
      {label}
    </button>
  );
}
