import { useEffect, useRef } from 'react';
import { useSettings } from '../../platform/settings';
import { registerCallSink } from '../audio/call-audio';
import { BESIDE_A_CALL } from '../loudness';

interface CallSoundProps {
  stream: MediaStream | null;
  /** A call between two goes on meanwhile. */
  isBeside?: boolean;
}

/** Somebody's voice. It stands apart, so that it goes on however the call is shown. */
export function CallSound({ stream, isBeside = false }: CallSoundProps) {
  const loudness = useSettings((settings) => settings.callVolume) / 100;
  const volume = isBeside ? loudness * BESIDE_A_CALL : loudness;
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
    if (playerRef.current) playerRef.current.volume = volume;
  }, [volume]);
  // biome-ignore lint/a11y/useMediaCaption: nobody writes down what people say
  return <audio ref={playerRef} autoPlay />;
}
