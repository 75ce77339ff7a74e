import { useEffect, useRef } from 'react';
import { useSettings } from '../../platform/settings';
import { registerCallSink } from '../audio/call-audio';

/** Somebody's voice. It stands apart, so that it goes on however the call is shown. */
export function CallSound({ stream }: { stream: MediaStream | null }) {
  const volume = useSettings((settings) => settings.callVolume);
  const playerRef = useRef<HTMLAudioElement>(null);

  useEffect(() => {
    const player = playerRef.current;
    if (!player) return;
    player.srcObject = stream;
    // Refused until the user has touched the page; whoever answers has.
    player.play().catch(() => {});
    return registerCallSink(player);
  }, [stream]);
  useEffect(() => {
    if (playerRef.current) playerRef.current.volume = volume / 100;
  }, [volume]);
  // biome-ignore lint/a11y/useMediaCaption: nobody writes down what people say
  return <audio ref={playerRef} autoPlay />;
}
