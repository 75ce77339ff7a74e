import { useRef, useState } from 'react';
import { Icon } from '../../visuals/icons';

interface VideoNoteProps {
  src: string;
  onUnreadable: () => void;
}

/** A short film of somebody, in the shape that all of them have. A press plays and pauses it. */
export function VideoNote({ src, onUnreadable }: VideoNoteProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const [isPlaying, setPlaying] = useState(false);
  const title = isPlaying ? 'Пауза' : 'Смотреть';
  return (
    <button
      type="button"
      className="video-note"
      title={title}
      aria-label={title}
      onClick={() => (isPlaying ? videoRef.current?.pause() : void videoRef.current?.play())}
    >
      {/* biome-ignore lint/a11y/useMediaCaption: nobody has written any */}
      <video
        ref={videoRef}
        src={src}
        loop
        playsInline
        preload="metadata"
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onError={onUnreadable}
      />
      {!isPlaying && <Icon name="play" size={26} />}
    </button>
  );
}
