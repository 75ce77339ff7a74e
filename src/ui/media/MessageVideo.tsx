import { useRef, useState } from 'react';
import { Icon } from '../../visuals/icons';
import { canDrawFilm } from '../parts/shown-types';

interface MessageVideoProps {
  src: string;
  /** It plays by itself. */
  isAwaited: boolean;
  name?: string;
  onSize: (width: number, height: number) => void;
  /** The file is no film that can be played here. */
  onUnreadable: () => void;
}

/** A film in the conversation. Until it is started it looks like a picture. */
export function MessageVideo({ src, isAwaited, name, onSize, onUnreadable }: MessageVideoProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const [hasStarted, setStarted] = useState(false);
  return (
    <>
      {/* biome-ignore lint/a11y/useMediaCaption: nobody has written any */}
      <video
        ref={videoRef}
        className="msg-film"
        src={src}
        aria-label={name || 'Видео'}
        controls={hasStarted}
        controlsList="nodownload noremoteplayback"
        playsInline
        preload="metadata"
        onPlay={() => setStarted(true)}
        onLoadedMetadata={({ currentTarget: film }) => {
          // Its sound alone would be a black box.
          if (!canDrawFilm(film)) {
            onUnreadable();
            return;
          }
          onSize(film.videoWidth, film.videoHeight);
          // Refused where the browser has forgotten the press; the button is there still.
          if (isAwaited) film.play().catch(() => {});
        }}
        onError={onUnreadable}
      />
      {!hasStarted && (
        <button
          type="button"
          className="msg-film-start"
          title="Смотреть"
          aria-label="Смотреть"
          onClick={() => void videoRef.current?.play()}
        >
          <Icon name="play" size={26} />
        </button>
      )}
    </>
  );
}
