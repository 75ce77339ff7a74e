import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { getLocalJid } from '../../session/runtime';
import { mucRoomExists } from './configuration';
import { leaveMuc } from './join';
import { notedRooms } from './noted-rooms';

/**
 * These are all rooms that the account has noted. What was there before has been left on another
 * device meanwhile.
 */
export function compareNotedRooms(rooms: readonly BareJid[]): void {
  const before = notedRooms().replace(rooms);
  if (!before) return;
  for (const room of before) if (!rooms.includes(room)) putAway(room);
  const { setArchived } = useChatPrefs.getState();
  // Back again, also on the list.
  for (const room of rooms) if (!before.includes(room)) setArchived(room, false);
}

/** Message route: another device of the account has just left a room. */
export function takeLeftRoom(stanza: XmlElement): boolean {
  const { from = '' } = stanza.attrs;
  const room = stanza.getChild('left', NS.OWN_ROOMS)?.attrs.jid;
  if (!room || bareJid(from) !== currentAccount().jid) return false;
  if (from === getLocalJid()) return true;
  const left = bareJid(room);
  notedRooms().drop(left);
  putAway(left);
  return true;
}

/**
 * Takes a room off the list. Its past stays on this device, in the archive: bookmarks also get lost by
 * mistake, and nothing that a server says may delete it.
 */
function putAway(room: BareJid): void {
  const guard = sessionGuard();
  const isListed = () => isRoom(findContact(useSession.getState().contacts, room));
  if (isCabinJid(room) || !isListed()) return;
  void mucRoomExists(room).then(async (exists) => {
    // Of a room that is gone for everybody the list has to tell.
    if (!exists || !guard.current() || !isListed()) return;
    useChatPrefs.getState().setArchived(room, true);
    appLog.info('room', 'left on another device', { room });
    await leaveMuc(room);
  });
}
