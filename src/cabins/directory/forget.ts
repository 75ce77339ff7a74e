import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { removeBookmark } from '../../messaging/rooms/bookmarks';
import { appLog } from '../../platform/log';
import { musicRoomManager } from '../session/manager';
import { forgetRoom } from './catalog';

/** The cabin is the user's no more: it goes from the list, with its name, its PIN and its chat. */
export function forgetCabin(room: BareJid): void {
  const { contacts, removeChatLocal } = useSession.getState();
  if (findContact(contacts, room)) {
    // Which tells `dropLeftCabin`.
    removeChatLocal(room);
    return;
  }
  dropLeftCabin(room);
  removeBookmark(room).catch((error) => appLog.warn('room', 'bookmark forget failed', error));
}

/** Step: the user has left a room for good, perhaps in the menu of its chat. */
export function dropLeftCabin(room: BareJid): void {
  if (!isCabinJid(room)) return;
  const closed = musicRoomManager.activeRoom === room ? musicRoomManager.close() : undefined;
  Promise.all([closed, forgetRoom(room)]).catch((error) => {
    appLog.warn('room', 'catalog forget failed', error);
  });
}
