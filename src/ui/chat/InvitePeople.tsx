import { useEffect } from 'react';
import { bareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { inviteToRoom } from '../../messaging/rooms/invitations';
import { isRoom } from '../../session/contact-list';
import { useSession } from '../../session/store';
import type { Contact } from '../../session/types';
import { focusComposerWhenFree } from '../composer/focus';
import { ChatPicker } from '../list/ChatPicker';

/** The people who are not in the room yet. It stays open, because families are more than two. */
export function InvitePeople({ room, onClose }: { room: Contact; onClose: () => void }) {
  const ownJid = useSession((session) => session.jid ?? '');
  const members = new Set(room.mucMembers?.map(({ jid }) => jid));
  // The notice that led here goes with the first member.
  useEffect(() => focusComposerWhenFree, []);
  return (
    <ChatPicker
      title="Кого пригласить"
      emptyText={
        members.size > 1 ? 'Больше некого пригласить' : 'Сначала добавьте людей в контакты'
      }
      excludeJid={ownJid}
      isOffered={(contact) => !isRoom(contact) && !members.has(bareJid(contact.jid))}
      onPick={(jid) => void invite(room.jid, jid)}
      onClose={onClose}
    />
  );
}

async function invite(room: string, person: string): Promise<void> {
  try {
    await inviteToRoom(room, person);
  } catch (error) {
    showToast(error instanceof Error ? error.message : error);
  }
}
