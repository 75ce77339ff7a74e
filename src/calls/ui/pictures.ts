import { useEffect, useState } from 'react';
import type { Facing } from '../../media/own/video';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { useCallView } from './call-view';

/** Whether somebody in the call shows something. */
export function useHasVideo(session: CallSession): boolean {
  const hasRemote = useHasRemotePicture(session);
  const { state, isCameraOn, isScreenOn } = session;
  // Every picture ends with the call.
  if (state === 'ended' || state === 'failed') return false;
  return hasRemote || Boolean(isCameraOn || isScreenOn);
}

/** Whether the other side's picture is there, by its own word and by what arrives. */
export function useHasRemotePicture({ remoteVideo }: CallSession): boolean {
  const stream = useCallView((view) => view.remoteStream);
  const [isArriving, setArriving] = useState(false);
  useEffect(() => {
    const [track] = stream?.getVideoTracks() ?? [];
    // A track without a picture is muted, and says when that changes. In Firefox it isn't, but has no size.
    const isEmpty = () => track?.muted || (!remoteVideo && track?.getSettings().width === 0);
    const look = () => setArriving(track?.readyState === 'live' && !isEmpty());
    look();
    const life = new AbortController();
    for (const event of ['mute', 'unmute', 'ended']) {
      track?.addEventListener(event, look, { signal: life.signal });
    }
    return () => life.abort();
  }, [stream, remoteVideo]);
  return remoteVideo !== false && isArriving;
}

/** People know their own face from the mirror. What the user chooses holds until the camera turns. */
export function useMirror(): [isMirrored: boolean, toggle: () => void] {
  const facing = callController.video?.facing ?? 'user';
  const [mirror, setMirror] = useState(() => mirrorFor(facing));
  if (mirror.facing !== facing) setMirror(mirrorFor(facing));
  return [mirror.isOn, () => setMirror({ facing, isOn: !mirror.isOn })];
}

function mirrorFor(facing: Facing): { facing: Facing; isOn: boolean } {
  return { facing, isOn: facing === 'user' };
}
