import { useState } from 'react';
import { findContact, isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { showToast } from '../../kit/toast';
import { appLog } from '../../platform/log';
import { removeFromRoster } from '../../session/roster';
import './DeleteChatDialog.css';

const LEAVES_CHAT = 'Вы выйдете из чата и перестанете получать его сообщения.';
const LEAVES_CABIN = 'Вы выйдете из каюты, и она исчезнет из вашего списка.';

interface DeleteChatDialogProps {
  jid: BareJid;
  onClose: () => void;
}

/** Asks before a chat disappears from this device, and whether the person should leave too. */
export function DeleteChatDialog({ jid, onClose }: DeleteChatDialogProps) {
  const isOnline = useSession((session) => session.conn === 'online');
  const [{ isPerson, isStranger, leaves }] = useState(() => describeChat(jid));
  const [leavesRoster, setLeavesRoster] = useState(isStranger);

  function remove() {
    onClose();
    if (isPerson && leavesRoster && isOnline) {
      removeFromRoster(jid).catch((error) => {
        appLog.warn('roster', 'remove failed', { peer: jid, error });
        showToast('Не удалось убрать из контактов');
      });
    }
    useSession.getState().removeChatLocal(jid);
  }

  return (
    <ModalCard label="Удалить чат" onClose={onClose}>
      <h2>Удалить чат у себя?</h2>
      <p className="delete-chat-note">У собеседника переписка останется.</p>
      {leaves && <p className="delete-chat-note">{isCabinJid(jid) ? LEAVES_CABIN : LEAVES_CHAT}</p>}
      {isPerson && (
        <label className="delete-chat-option" title={isOnline ? undefined : 'Нет связи'}>
          <input
            type="checkbox"
            checked={leavesRoster && isOnline}
            disabled={!isOnline}
            onChange={(event) => setLeavesRoster(event.target.checked)}
          />
          И убрать из контактов
        </label>
      )}
      <div className="modal-actions">
        <Button icon="close" title="Отмена" data-first-focus onClick={onClose}>
          Отмена
        </Button>
        <Button kind="danger" icon="check" onClick={remove}>
          Удалить
        </Button>
      </div>
    </ModalCard>
  );
}

function describeChat(jid: BareJid) {
  const { contacts, jid: ownJid } = useSession.getState();
  const contact = findContact(contacts, jid);
  const isPerson = !isRoom(contact) && !contact?.mucNick && !isCabinJid(jid) && jid !== ownJid;
  const isStranger = isPerson && (contact?.subscription ?? 'none') === 'none';
  return { isPerson, isStranger, leaves: isRoom(contact) };
}
