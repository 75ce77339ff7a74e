import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { removeBookmark } from '../../messaging/rooms/bookmarks';
import { appLog } from '../../platform/log';
import { musicRoomManager } from '../session/manager';
import { forgetRoom } from './catalog';

/**
 * The cabin is the user's no more: it goes from the list, with its name, its PIN and its chat. Resolves
 * when it has gone, and never fails.
 */
export async function forgetCabin(room: BareJid): Promise<void> {
  const { contacts, removeChatLocal } = useSession.getState();
  if (findContact(contacts, room)) removeChatLocal(room);
  else void removeBookmark(room);
  await dropLeftCabin(room);
}

/** Step: the user has left a room for good, perhaps in the menu of its chat. */
export async function dropLeftCabin(room: BareJid): Promise<void> {
  if (!isCabinJid(room)) return;
  await Promise.all([musicRoomManager.drop(room), forgetRoom(room)]).catch((error) => {
    appLog.warn('room', 'catalog forget failed', error);
  });
}
