import { TrackVideo } from '../../calls/ui/TrackVideo';
import type { CabinMember } from '../session/members';
import './CabinPicture.css';

type CabinPictureProps = { member: Pick<CabinMember, 'isMe' | 'picture'> };

/** What somebody's camera sees, over the planet that stands there without it. */
export function CabinPicture({ member: { isMe, picture } }: CabinPictureProps) {
  if (!picture) return null;
  // People know their own face from the mirror.
  const isMirrored = isMe && picture.getSettings().facingMode !== 'environment';
  return <TrackVideo track={picture} className={`cabin-picture ${isMirrored ? 'mirrored' : ''}`} />;
}
