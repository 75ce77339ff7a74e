import { chatName } from '../../chats/chat-name';
import { PlanetAvatar } from '../../visuals/avatar';
import type { CallSession } from '../types';
import { useCallView } from './call-view';
import { useHasRemotePicture } from './pictures';
import { TrackVideo } from './TrackVideo';
import './CallPicture.css';

interface CallPictureProps {
  session: CallSession;
  /** How this side sees itself. */
  isMirrored: boolean;
}

/** What the other side shows, and small in its corner what it sees of this one. */
export function CallPicture({ session, isMirrored }: CallPictureProps) {
  const { peerJid, isScreenOn } = session;
  const hasRemote = useHasRemotePicture(session);
  const remoteTrack = useCallView((view) => view.remoteStream?.getVideoTracks()[0]);
  const ownTrack = useCallView((view) => view.ownVideo);
  return (
    <div className="call-picture">
      {/* The picture covers it as soon as there is one. */}
      <PlanetAvatar name={chatName(peerJid)} jid={peerJid} size={120} />
      {hasRemote && remoteTrack && <TrackVideo track={remoteTrack} className="call-remote" />}
      {ownTrack && (
        <TrackVideo
          track={ownTrack}
          className={isMirrored && !isScreenOn ? 'call-own mirrored' : 'call-own'}
        />
      )}
    </div>
  );
}
