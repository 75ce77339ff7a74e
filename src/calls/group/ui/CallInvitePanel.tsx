import { useState } from 'react';
import { useChatPrefs } from '../../../chats/chat-prefs';
import { findContact, isRoom } from '../../../chats/contact-list';
import { useLiveRoom } from '../../../chats/live-rooms';
import { useSession } from '../../../chats/store';
import type { Contact } from '../../../chats/types';
import type { BareJid } from '../../../common/jid';
import { CloseButton } from '../../../kit/IconButton';
import { showToast } from '../../../kit/toast';
import { inviteToRoom } from '../../../messaging/rooms/invitations';
import { errorText } from '../../../platform/failure';
import { PlanetAvatar } from '../../../visuals/avatar';
import { Icon } from '../../../visuals/icons';
import { MAX_CALL_PARTICIPANTS } from '../cabin-state';
import './CallInvitePanel.css';

interface CallInvitePanelProps {
  room: BareJid;
  /** How many are in the call. */
  count: number;
  onClose: () => void;
}

/** Brings somebody into the group whose call is on. */
export function CallInvitePanel({ room, count, onClose }: CallInvitePanelProps) {
  const people = useOutsiders(room);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const isFull = count >= MAX_CALL_PARTICIPANTS;

  async function invite(person: BareJid, name: string): Promise<void> {
    setBusy(true);
    setError('');
    try {
      await inviteToRoom(room, person);
      showToast(`Приглашение отправлено: ${name}. Войти в звонок можно из чата группы.`);
      onClose();
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      setBusy(false);
    }
  }

  return (
    <section className="call-invite" aria-label="Добавить участника">
      <header>
        <b>Добавить участника</b>
        <CloseButton title="Закрыть приглашения" disabled={isBusy} onClick={onClose} />
      </header>
      <p>
        {isFull
          ? `В звонке уже ${MAX_CALL_PARTICIPANTS} участников.`
          : 'Участник получит приглашение в эту группу.'}
      </p>
      {!isFull && people.length === 0 && <p>Все доступные контакты уже в группе.</p>}
      {!isFull && people.length > 0 && (
        <ul>
          {people.map(({ jid, name }) => (
            <li key={jid}>
              <button type="button" disabled={isBusy} onClick={() => void invite(jid, name)}>
                <PlanetAvatar name={name} jid={jid} size={32} />
                <span>{name}</span>
                <Icon name="plus" size={16} />
              </button>
            </li>
          ))}
        </ul>
      )}
      {isBusy && <p role="status">Отправляем приглашение…</p>}
      {error && <p role="alert">{error}</p>}
    </section>
  );
}

/** The user's people who don't belong to the group yet. */
function useOutsiders(room: BareJid): { jid: BareJid; name: string }[] {
  const contacts = useSession((session) => session.contacts);
  const own = useSession((session) => session.jid);
  const occupants = useLiveRoom(room, (live) => live.occupants);
  const displayName = useChatPrefs((prefs) => prefs.displayName);
  const members = findContact(contacts, room)?.mucMembers ?? [];
  const inside = new Set([own, ...occupants.values(), ...members.map(({ jid }) => jid)]);
  const isOutside = (contact: Contact) =>
    !isRoom(contact) &&
    !inside.has(contact.jid) &&
    (contact.subscription === 'to' || contact.subscription === 'both');
  return contacts
    .filter(isOutside)
    .map((contact) => ({ jid: contact.jid, name: displayName(contact, own) }));
}
