import { distinctName } from '../../../chats/chat-name';
import { useChatPrefs } from '../../../chats/chat-prefs';
import { findContact, isOwnPerson } from '../../../chats/contact-list';
import { useLiveRoom } from '../../../chats/live-rooms';
import { useSession } from '../../../chats/store';
import type { Contact } from '../../../chats/types';
import type { BareJid } from '../../../common/jid';
import { showToast } from '../../../kit/toast';
import { inviteToRoom } from '../../../messaging/rooms/invitations';
import { InvitePanel } from '../../ui/InvitePanel';
import { MAX_CALL_PARTICIPANTS } from '../cabin-state';

interface CallInvitePanelProps {
  room: BareJid;
  /** How many are in the call. */
  count: number;
  onClose: () => void;
}

/** Brings somebody into the group whose call is on. */
export function CallInvitePanel({ room, count, onClose }: CallInvitePanelProps) {
  const people = useOutsiders(room);
  const isFull = count >= MAX_CALL_PARTICIPANTS;
  return (
    <InvitePanel
      note={
        isFull
          ? `В звонке уже ${MAX_CALL_PARTICIPANTS} участников.`
          : 'Участник получит приглашение в эту группу.'
      }
      people={isFull ? [] : people}
      nobody={isFull ? '' : 'Все доступные контакты уже в группе.'}
      busy="Отправляем приглашение…"
      onChoose={async (person, name) => {
        await inviteToRoom(room, person);
        showToast(`Приглашение отправлено: ${name}. Войти в звонок можно из чата группы.`);
        onClose();
      }}
      onClose={onClose}
    />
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
  const isOutside = (contact: Contact) => isOwnPerson(contact) && !inside.has(contact.jid);
  return contacts.filter(isOutside).map((contact) => ({
    jid: contact.jid,
    name: distinctName(displayName(contact, own), contact.jid),
  }));
}
