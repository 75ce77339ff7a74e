import type { ReactNode } from 'react';
import { useRoomCall } from '../../calls/group/manager';
import { CallTrust } from '../../calls/group/ui/CallTrust';
import type { BareJid } from '../../common/jid';
import { RoomRecipientsReview } from '../../messaging/rooms/RoomRecipientsReview';
import { cabinName } from '../directory/names';
import { useFilm } from '../film/store';
import { FilmPanel } from '../film/ui/FilmPanel';
import { useMusicRoom } from '../music/ui/present-song';
import { TunoraPlayer } from '../music/ui/TunoraPlayer';
import { useScreens } from '../screen/state';
import { ScreenNews } from '../screen/ui/ScreenNews';
import { WatchedScreen } from '../screen/ui/WatchedScreen';
import { useHasPictures } from '../session/members';
import { useOpenCabin } from '../session/state';
import { CabinAccess } from './CabinAccess';
import { CabinBar } from './CabinBar';
import { MOST_FACES } from './CabinFaces';
import { CabinHeader } from './CabinHeader';
import { CabinLog } from './CabinLog';
import { CabinMap } from './CabinMap';
import { CabinStage } from './CabinStage';
import { CabinTiles } from './CabinTiles';
import type { CabinPanel } from './open-cabin-view';
import { useTalkKey } from './push-to-talk';
import { useIsLow } from './use-is-low';
import { useStageNews } from './use-stage-news';
import './CabinView.css';

interface CabinViewProps {
  room: BareJid;
  panel: CabinPanel | null;
  onPanel: (panel: CabinPanel | null) => void;
  onBack: () => void;
  /** Stands above it. */
  children?: ReactNode;
}

/** The open cabin from inside. */
export function CabinView({ room, panel, onPanel, onBack, children }: CabinViewProps) {
  const cabin = useOpenCabin((open) => open.cabin);
  const isTalking = cabin?.voice === 'on';
  useTalkKey(isTalking && cabin.isPushToTalk);
  const isCrowded = useRoomCall(({ call }) => (call?.peers.length ?? 0) >= MOST_FACES);
  const isLow = useIsLow();
  const hasPictures = useHasPictures();
  const watched = useScreens((screens) => screens.watched);
  useStageNews(panel, onPanel);
  if (!cabin) return null;
  const isWall = panel === null && !watched && isTalking && hasPictures && (isCrowded || isLow);
  const turnTo = (next: CabinPanel | null) => {
    if (next === 'film' || panel === 'film') useFilm.setState({ isLeft: next !== 'film' });
    onPanel(next);
  };
  const closePanel = () => turnTo(null);
  return (
    <section className={isTalking ? 'cabin in-voice' : 'cabin'}>
      <WhomToKnow room={room} />
      {children}
      <CabinHeader
        cabin={cabin}
        panel={panel}
        onPanel={(next) => turnTo(next === panel ? null : next)}
        onBack={onBack}
      />
      <ScreenNews room={room} onFilm={panel === 'film' ? undefined : () => turnTo('film')} />
      <div className="cabin-body">
        {panel === 'access' && <CabinAccess room={room} onClose={closePanel} />}
        {panel === 'map' && <CabinMap onClose={closePanel} />}
        {panel === 'log' && <CabinLog onClose={closePanel} />}
        {panel === 'film' && <FilmPanel onClose={closePanel} />}
        {panel === 'tunora' && <TunoraPlayer onClose={closePanel} />}
        {panel === null && watched && <WatchedScreen watched={watched} />}
        {panel === null && !watched && !isWall && <CabinStage isTalking={isTalking} />}
        <CabinTiles isWall={isWall} onTunora={() => turnTo('tunora')} />
      </div>
      <CabinBar cabin={cabin} />
    </section>
  );
}

/** What the user has to look at before all here can hear each other, and others the user's music. */
function WhomToKnow({ room }: { room: BareJid }) {
  const peers = useRoomCall(({ call }) => (call?.room === room ? call.peers : null));
  const musicRoom = useMusicRoom();
  return (
    <>
      {peers ? <CallTrust room={room} people={peers} /> : <RoomRecipientsReview room={room} />}
      {musicRoom && musicRoom !== room && (
        <RoomRecipientsReview room={musicRoom}>
          {`В каюте «${cabinName(musicRoom)}» не слышно вашей музыки, пока вы не посмотрите список и не подтвердите его.`}
        </RoomRecipientsReview>
      )}
    </>
  );
}
