import { type ReactNode, useState } from 'react';
import { useRoomCall } from '../../calls/group/manager';
import { CallTrust } from '../../calls/group/ui/CallTrust';
import type { BareJid } from '../../common/jid';
import { RoomRecipientsReview } from '../../messaging/rooms/RoomRecipientsReview';
import { useHasPictures } from '../session/members';
import { useOpenCabin } from '../session/state';
import { CabinAccess } from './CabinAccess';
import { CabinBar } from './CabinBar';
import { MOST_FACES } from './CabinFaces';
import { CabinHeader, type CabinPanel } from './CabinHeader';
import { CabinLog } from './CabinLog';
import { CabinMap } from './CabinMap';
import { CabinStage } from './CabinStage';
import { CabinTiles } from './CabinTiles';
import { useTalkKey } from './push-to-talk';
import { useIsLow } from './use-is-low';
import './CabinView.css';

interface CabinViewProps {
  room: BareJid;
  onBack: () => void;
  /** Stands above it. */
  children?: ReactNode;
}

/** The open cabin from inside. */
export function CabinView({ room, onBack, children }: CabinViewProps) {
  const cabin = useOpenCabin((open) => open.cabin);
  const [panel, setPanel] = useState<CabinPanel | null>(null);
  const isTalking = cabin?.voice === 'on';
  useTalkKey(isTalking && cabin.isPushToTalk);
  const isCrowded = useRoomCall(({ call }) => (call?.peers.length ?? 0) >= MOST_FACES);
  const isLow = useIsLow();
  const hasPictures = useHasPictures();
  if (!cabin) return null;
  const isWall = panel === null && isTalking && hasPictures && (isCrowded || isLow);
  const closePanel = () => setPanel(null);
  return (
    <section className={isTalking ? 'cabin in-voice' : 'cabin'}>
      <WhomToKnow room={room} />
      {children}
      <CabinHeader
        cabin={cabin}
        panel={panel}
        onPanel={(next) => setPanel(next === panel ? null : next)}
        onBack={onBack}
      />
      <div className="cabin-body">
        {panel === 'access' && <CabinAccess room={room} onClose={closePanel} />}
        {panel === 'map' && <CabinMap onClose={closePanel} />}
        {panel === 'log' && <CabinLog onClose={closePanel} />}
        {panel === null && !isWall && <CabinStage isTalking={isTalking} />}
        <CabinTiles isWall={isWall} />
      </div>
      <CabinBar cabin={cabin} />
    </section>
  );
}

/** What the user has to look at before all here can hear each other. */
function WhomToKnow({ room }: { room: BareJid }) {
  const peers = useRoomCall(({ call }) => (call?.room === room ? call.peers : null));
  return peers ? <CallTrust room={room} people={peers} /> : <RoomRecipientsReview room={room} />;
}
