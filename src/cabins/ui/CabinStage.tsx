import { cabinPeople, useCabin } from '../../calls/group/cabin-state';
import { type RoomCallSnapshot, useRoomCall } from '../../calls/group/manager';
import { useCallPeople } from '../../calls/group/ui/call-people';
import { CompanionStage } from '../../calls/ui/stage/CompanionStage';
import { useSession } from '../../chats/store';
import { FetchedScene } from '../../kit/FetchedScene';
import { useStoredLevel } from '../../visuals/avatar';
import { FetchedDancer } from '../music/ui/dancer/FetchedDancer';
import { usePlayingLabel } from '../music/ui/present-song';
import { useHasPictures } from '../session/members';
import { useSpeakers } from '../session/state';
import { CabinFaces } from './CabinFaces';
import './CabinStage.css';

/** The cabin's round window: there people talk with the others, or dance. */
export function CabinStage({ isTalking }: { isTalking: boolean }) {
  const call = useRoomCall((view) => view.call);
  const hasPictures = useHasPictures();
  const isMusicLive = usePlayingLabel() !== null;
  return (
    <div className="cabin-stage">
      <div className="cabin-window">
        <div className="cabin-sky">
          <FetchedScene kind="rings" />
        </div>
        {hasPictures && isTalking && call && <CabinFaces call={call} />}
        {!hasPictures && isMusicLive && <FetchedDancer intensity={1} />}
        {!hasPictures && !isMusicLive && isTalking && call && <Talkers call={call} />}
      </div>
    </div>
  );
}

function Talkers({ call }: { call: RoomCallSnapshot }) {
  const { room, myNick, micOn } = call;
  const people = useCallPeople(call);
  const said = useCabin(() => cabinPeople(room));
  const { nicks, isSelf } = useSpeakers();
  const account = useSession((session) => session.jid);
  const level = useStoredLevel(account ?? undefined);
  const self = { id: myNick, name: 'Вы', muted: !micOn, speaking: isSelf, level };
  const others = people.map(({ nick, name, device, level, state, isLost }) => ({
    ...{ id: nick, name, level, note: device, speaking: nicks.has(nick) },
    muted: said.get(nick)?.mic === false,
    active: state === 'active' && !isLost,
  }));
  return <CompanionStage people={[self, ...others]} />;
}
