import { useEffect, useState } from 'react';
import type { CallSession } from '../types';
import { useCallView } from './call-view';

/** Whether somebody in the call shows something. */
export function useHasVideo({ isCameraOn, isScreenOn, remoteVideo }: CallSession): boolean {
  const isArriving = useIsPictureArriving();
  return Boolean(isCameraOn || isScreenOn) || (remoteVideo !== false && isArriving);
}

/** A track without a picture is muted, and says when that changes. */
function useIsPictureArriving(): boolean {
  const stream = useCallView((view) => view.remoteStream);
  const [isArriving, setArriving] = useState(false);
  useEffect(() => {
    const [track] = stream?.getVideoTracks() ?? [];
    const look = () => setArriving(track?.readyState === 'live' && !track.muted);
    look();
    const life = new AbortController();
    for (const event of ['mute', 'unmute', 'ended']) {
      track?.addEventListener(event, look, { signal: life.signal });
    }
    return () => life.abort();
  }, [stream]);
  return isArriving;
}
