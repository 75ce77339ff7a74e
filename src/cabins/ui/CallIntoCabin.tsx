import { useState } from 'react';
import type { CallSession } from '../../calls/types';
import { InvitePanel } from '../../calls/ui/InvitePanel';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { inviteIntoCallRoom, moveCallIntoCabin } from '../directory/call-room';
import { attempt } from './attempt';
import { openCabinView } from './open-cabin-view';
import { useOwnPeople } from './own-people';

interface CallIntoCabinProps {
  session: CallSession;
  onClose: () => void;
}

/** A call has two people. With a third one it goes on in a cabin. */
export function CallIntoCabin({ session: { id, peerJid }, onClose }: CallIntoCabinProps) {
  const people = useOwnPeople().filter(({ jid }) => jid !== peerJid);
  const [room, setRoom] = useState<BareJid | null>(null);
  const [isMoving, setMoving] = useState(false);

  async function move(to: BareJid): Promise<void> {
    setMoving(true);
    await attempt(async () => {
      if (!(await moveCallIntoCabin(id, to))) return;
      window.dispatchEvent(new Event('orvanta-open-rooms'));
      openCabinView();
    });
    setMoving(false);
  }

  return (
    <InvitePanel
      note={
        room
          ? 'Каюта готова. Собеседник и новый участник получили защищённые приглашения. Переход завершит личный звонок – продолжим в каюте.'
          : 'Создадим частную каюту и пригласим собеседника вместе с новым участником.'
      }
      people={people}
      nobody="Все доступные контакты уже в разговоре."
      busy="Готовим защищённый разговор…"
      onChoose={async (person) => setRoom(await inviteIntoCallRoom(id, peerJid, person))}
      onClose={onClose}
    >
      {room && (
        <Button kind="primary" disabled={isMoving} onClick={() => void move(room)}>
          Продолжить в каюте
        </Button>
      )}
    </InvitePanel>
  );
}
