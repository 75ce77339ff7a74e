import { type RefObject, useEffect, useRef } from 'react';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { useCallView } from './call-view';
import './CallPicture.css';

/** What the other side shows, and small in its corner what it sees of this one. */
export function CallPicture({ session }: { session: CallSession }) {
  const remoteStream = useCallView((view) => view.remoteStream);
  const ownVideo = useCallView((view) => view.ownVideo);
  const remoteRef = usePlayed(remoteStream?.getVideoTracks()[0]);
  const ownRef = usePlayed(ownVideo);
  // People know their own face from the mirror.
  const isMirrored = !session.isScreenOn && callController.video?.facing === 'user';
  return (
    <div className="call-picture">
      <video ref={remoteRef} playsInline muted />
      {ownVideo && (
        <video
          ref={ownRef}
          className={isMirrored ? 'call-own mirrored' : 'call-own'}
          playsInline
          muted
        />
      )}
    </div>
  );
}

/** The picture alone: the voice is heard elsewhere, once. */
function usePlayed(track: MediaStreamTrack | null | undefined): RefObject<HTMLVideoElement | null> {
  const ref = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (!ref.current) return;
    ref.current.srcObject = track ? new MediaStream([track]) : null;
    // It ends when another one begins.
    ref.current.play().catch(() => {});
  }, [track]);
  return ref;
}
