import { type ReactNode, useState } from 'react';
import { useRoomCall } from '../../calls/group/manager';
import { CallTrust } from '../../calls/group/ui/CallTrust';
import type { BareJid } from '../../common/jid';
import { RoomRecipientsReview } from '../../messaging/rooms/RoomRecipientsReview';
import { useOpenCabin } from '../session/state';
import { CabinAccess } from './CabinAccess';
import { CabinBar } from './CabinBar';
import { CabinHeader, type CabinPanel } from './CabinHeader';
import { CabinLog } from './CabinLog';
import { CabinMap } from './CabinMap';
import { CabinStage } from './CabinStage';
import { CabinTiles } from './CabinTiles';
import { useTalkKey } from './push-to-talk';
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
  if (!cabin) return null;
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
        {panel === null && <CabinStage isTalking={isTalking} />}
        <CabinTiles />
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
