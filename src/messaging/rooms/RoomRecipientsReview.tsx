import { useState, useSyncExternalStore } from 'react';
import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { useLive } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import { type BareJid, readableJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { showToast } from '../../kit/toast';
import { ROOM_RECIPIENTS_EVENT, saveRoomRecipients } from '../../omemo/room-recipients';
import { appLog } from '../../platform/log';
import { unapprovedIn } from './readers';
import './RoomRecipientsReview.css';

const WHY =
  'Пока вы не посмотрите список и не подтвердите его, ваши сообщения отсюда никому не уходят. Сервер сам не может добавить получателя ключей.';

interface RoomRecipientsReviewProps {
  room: BareJid;
  /** What has to wait until then. */
  children?: string;
}

/**
 * Asks the user to look at the people of a room, as long as there is one among them whom they
 * haven't agreed to. Until then nothing is sealed for the room.
 */
export function RoomRecipientsReview({ room, children = WHY }: RoomRecipientsReviewProps) {
  const isNeeded = useNeedsReview(room);
  /** The people as they were when the list was opened; null while it is closed. */
  const [shown, setShown] = useState<readonly BareJid[] | null>(null);
  if (!isNeeded) return null;

  function approve() {
    const members = useSession.getState().getMucMemberBareJids(room);
    if (!isSame(members, shown ?? [])) {
      setShown(null);
      showToast('Участники изменились. Проверьте список ещё раз.');
      return;
    }
    try {
      saveRoomRecipients(currentAccount().jid, room, members);
      setShown(null);
    } catch (error) {
      appLog.warn('omemo', 'room recipients not saved', error);
      showToast('Не удалось сохранить проверенный список – отправка остаётся защищённой');
    }
  }

  return (
    <section className="recipients-review" aria-label="Проверка участников">
      <p>
        <b>Проверьте участников защищённой комнаты</b>
        {children}
      </p>
      {shown ? (
        <>
          <ul>
            {shown.map((jid) => (
              <Person key={jid} jid={jid} />
            ))}
          </ul>
          <p>
            Подтвердите, если знаете всех людей в списке. Отдельно проверьте их устройства в
            настройках шифрования.
          </p>
          <Button kind="primary" onClick={approve}>
            Разрешить этим участникам
          </Button>
          <Button onClick={() => setShown(null)}>Закрыть</Button>
        </>
      ) : (
        <Button
          kind="primary"
          onClick={() => setShown(useSession.getState().getMucMemberBareJids(room))}
        >
          Посмотреть список
        </Button>
      )}
    </section>
  );
}

export function useNeedsReview(room: BareJid): boolean {
  return useSyncExternalStore(subscribe, () => unapprovedIn(room).length > 0);
}

function Person({ jid }: { jid: BareJid }) {
  const name = useSession(() => chatName(jid));
  return (
    <li>
      <b>{name}</b>
      <small>{readableJid(jid)}</small>
    </li>
  );
}

function subscribe(update: () => void): () => void {
  const stops = [useSession.subscribe(update), useLive.subscribe(update)];
  window.addEventListener(ROOM_RECIPIENTS_EVENT, update);
  return () => {
    for (const stop of stops) stop();
    window.removeEventListener(ROOM_RECIPIENTS_EVENT, update);
  };
}

function isSame(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((jid) => b.includes(jid));
}
