import { useEffect } from 'react';
import { cabinDirectory } from '../../cabins/directory/directory';
import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { showError, showToast } from '../../kit/toast';
import { inviteToRoom } from '../../messaging/rooms/invitations';
import { ChatPicker } from '../list/ChatPicker';
import { focusComposerWhenFree } from '../parts/focus';
import { useAwaited } from './room-people';

/** The people who have not come into the room yet. It stays open, because families are more than two. */
export function InvitePeople({ room, onClose }: { room: Contact; onClose: () => void }) {
  const ownJid = useSession(() => currentAccount().jid);
  const members = new Set(room.mucMembers?.map(({ jid }) => jid));
  const awaited = useAwaited(room);
  const isAwaited = ({ jid }: Contact) => awaited.includes(jid);
  // The notice that led here goes with the first member.
  useEffect(() => focusComposerWhenFree, []);
  return (
    <ChatPicker
      title="Кого пригласить"
      emptyText={
        members.size > 1 ? 'Больше некого пригласить' : 'Сначала добавьте людей в контакты'
      }
      excludeJid={ownJid}
      isOffered={(contact) => !isRoom(contact) && (isAwaited(contact) || !members.has(contact.jid))}
      noteOf={(contact) => isAwaited(contact) && 'позвать снова'}
      onPick={(jid, contact) => void invite(room.jid, jid, isAwaited(contact))}
      onClose={onClose}
    />
  );
}

async function invite(room: BareJid, person: BareJid, isAgain: boolean): Promise<void> {
  try {
    if (isCabinJid(room)) await cabinDirectory.invite(room, person);
    else await inviteToRoom(room, person);
    if (isAgain) showToast(`Приглашение отправлено снова: ${chatName(person)}`);
  } catch (error) {
    showError(error);
  }
}
