import { type ComponentProps, useEffect, useRef } from 'react';

interface TrackVideoProps extends ComponentProps<'video'> {
  track: MediaStreamTrack;
}

/** The picture alone: the voice is heard elsewhere, once. */
export function TrackVideo({ track, ...video }: TrackVideoProps) {
  const ref = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (!ref.current) return;
    ref.current.srcObject = new MediaStream([track]);
    // It ends when another one begins.
    ref.current.play().catch(() => {});
  }, [track]);
  return <video ref={ref} playsInline muted {...video} />;
}
