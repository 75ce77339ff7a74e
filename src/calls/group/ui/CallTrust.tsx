import { useState } from 'react';
import { chatName } from '../../../chats/chat-name';
import { useSession } from '../../../chats/store';
import type { BareJid } from '../../../common/jid';
import { Button } from '../../../kit/Button';
import { RoomRecipientsReview } from '../../../messaging/rooms/RoomRecipientsReview';
import { ContactDevicesDialog } from '../../../omemo/ContactDevicesDialog';
import { usePersonToCheck } from '../../../omemo/devices-to-check';
import { openSettings } from '../../../platform/settings';
import type { RoomCallPeer } from '../manager';
import { setSmall } from './window-size';
import './CallTrust.css';

interface CallTrustProps {
  room: BareJid;
  people: readonly Pick<RoomCallPeer, 'state' | 'person'>[];
}

/** What the user has to look at before everybody in the call can be heard. */
export function CallTrust({ room, people }: CallTrustProps) {
  const own = useSession((session) => session.jid);
  const unheard = people.flatMap(({ state, person }) =>
    state === 'failed' && person ? person : [],
  );
  const { jid, why } = usePersonToCheck(unheard) ?? {};
  const [compared, setCompared] = useState<BareJid | null>(null);

  function compare(person: BareJid): void {
    if (person !== own) {
      setCompared(person);
      return;
    }
    setSmall(true);
    openSettings('encryption');
  }

  return (
    <div className="call-trust">
      <RoomRecipientsReview room={room}>
        Пока вы не посмотрите список и не подтвердите его, вы слышите не всех, и не все слышат вас.
      </RoomRecipientsReview>
      {jid && why === 'new' && (
        <section className="call-new-device">
          <p>
            {jid === own
              ? 'Другое ваше устройство вошло в звонок впервые.'
              : `${chatName(jid)} – с нового устройства.`}{' '}
            Сверьте его отпечаток, чтобы слышать друг друга.
          </p>
          <Button kind="primary" onClick={() => compare(jid)}>
            Сверить
          </Button>
        </section>
      )}
      {compared && (
        <ContactDevicesDialog
          jid={compared}
          name={chatName(compared)}
          onClose={() => setCompared(null)}
        />
      )}
    </div>
  );
}
