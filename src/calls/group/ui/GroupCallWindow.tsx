import { isCabinJid } from '../../../chats/conversation';
import { CallSound } from '../../ui/CallSound';
import { useRoomCall } from '../manager';
import { GroupCallBar } from './GroupCallBar';
import { GroupCallCard } from './GroupCallCard';
import { useIsSmall } from './window-size';

/** The call of a group: a card over everything, or a small bar while the user does other things. */
export function GroupCallWindow() {
  const call = useRoomCall((view) => view.call);
  const isSmall = useIsSmall();
  // Whoever is in a cabin sees its call there.
  if (!call || isCabinJid(call.room)) return null;
  return (
    <>
      {call.peers.map(({ nick, stream }) => (
        <CallSound key={nick} stream={stream} isBeside={call.isHeld} />
      ))}
      {isSmall ? <GroupCallBar call={call} /> : <GroupCallCard key={call.room} call={call} />}
    </>
  );
}
