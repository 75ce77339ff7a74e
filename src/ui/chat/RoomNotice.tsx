import { useState } from 'react';
import { currentAccount } from '../../chats/account';
import { useLiveRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { showError } from '../../kit/toast';
import { reenterRoom } from '../../messaging/rooms/autojoin';
import { mayChangeMembers } from '../../messaging/rooms/members';
import { RoomRecipientsReview } from '../../messaging/rooms/RoomRecipientsReview';
import {
  ABSENCE_TEXTS,
  type Absence,
  absenceFrom,
  useRoomStandings,
} from '../../messaging/rooms/standing';
import { InvitePeople } from './InvitePeople';
import { useReaders } from './room-people';
import './chat-notice.css';

/** In all other cases somebody else has to act first. */
const REASONS_TO_TRY: readonly Absence[] = ['away', 'kicked', 'nick', 'full', 'unready', 'failed'];

/** What the user has to know or do before a message can reach everybody in the open room. */
export function RoomNotice({ room }: { room: Contact }) {
  const absence = useRoomStandings((standings) => absenceFrom(room.jid, standings));
  const isOnline = useSession((session) => session.conn === 'online');
  const isAlone = useReaders(room).length === 0;
  const isJoined = useLiveRoom(room.jid, (live) => live.isJoined);
  const ownJid = useSession(() => currentAccount().jid);
  const [isInviting, setInviting] = useState(false);
  if (!isOnline) return null;
  if (absence) {
    return (
      <div className="chat-notice room" role="status">
        <p>{ABSENCE_TEXTS[absence]}</p>
        {REASONS_TO_TRY.includes(absence) && (
          <Button kind="primary" onClick={() => reenter(room.jid)}>
            Войти
          </Button>
        )}
      </div>
    );
  }
  return (
    <>
      <RoomRecipientsReview room={room.jid} />
      {isAlone && isJoined && mayChangeMembers(room, ownJid) && (
        <div className="chat-notice room">
          <p>Здесь пока только вы. Пригласите тех, с кем хотите переписываться.</p>
          <Button kind="primary" icon="plus" onClick={() => setInviting(true)}>
            Пригласить
          </Button>
        </div>
      )}
      {isInviting && <InvitePeople room={room} onClose={() => setInviting(false)} />}
    </>
  );
}

async function reenter(room: BareJid): Promise<void> {
  try {
    await reenterRoom(room);
  } catch (error) {
    showError(error);
  }
}
