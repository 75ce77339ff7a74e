import { useRef, useState } from 'react';
import { perAccount } from '../../chats/account';
import { Icon } from '../../visuals/icons';
import { canDrawFilm, cannotSeek } from '../parts/shown-types';

interface MessageVideoProps {
  /** Tells its message from all others. */
  id: string;
  src: string;
  /** It plays by itself. */
  isAwaited: boolean;
  name?: string;
  onSize: (width: number, height: number) => void;
  /** The file is no film that can be played here. */
  onUnreadable: () => void;
}

/** How far people have watched, in seconds. Whoever turns to another chat comes back to a long film. */
const places = perAccount(() => new Map<string, number>());

/** A film in the conversation. Until it is started it looks like a picture. */
export function MessageVideo(props: MessageVideoProps) {
  const { id, src, isAwaited, name, onSize, onUnreadable } = props;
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
        onTimeUpdate={({ currentTarget: film }) =>
          places().set(id, film.ended ? 0 : film.currentTime)
        }
        onLoadedMetadata={({ currentTarget: film }) => {
          // Its sound alone would be a black box.
          if (!canDrawFilm(film)) {
            onUnreadable();
            return;
          }
          onSize(film.videoWidth, film.videoHeight);
          const place = places().get(id);
          if (place) film.currentTime = place;
          // Refused where the browser has forgotten the press; the button is there still.
          if (isAwaited) film.play().catch(() => {});
        }}
        onError={({ currentTarget: film }) => {
          if (cannotSeek(film) && places().delete(id)) film.load();
          else onUnreadable();
        }}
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
