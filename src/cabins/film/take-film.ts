/*
 * Routes groupchat stanzas about the film to the film of the open cabin. The result tells whether
 * the stanza was of this kind, not whether it was used.
 */
import type { XmlElement } from '../../chats/stanza';
import { bareJid, jidResource } from '../../common/jid';
import { ownNick } from '../../messaging/rooms/own-presence';
import { CABIN_WATCH_NS } from '../../signals/kinds';
import { musicRoomManager } from '../session/manager';

/** Takes what somebody in the open cabin says of its film, or asks. */
export function handleWatchStanza(message: XmlElement): boolean {
  const { from = '', type } = message.attrs;
  const isRequest = message.getChild('watch-req', CABIN_WATCH_NS) !== undefined;
  const isTold = message.getChild('watch', CABIN_WATCH_NS) !== undefined;
  if (type !== 'groupchat' || !(isRequest || isTold)) return false;
  const { film } = musicRoomManager;
  const nick = jidResource(from);
  // Also true with no film object, whose room is then undefined. Other rooms and our own echo end
  // here, claimed but unused.
  if (film?.room !== bareJid(from) || nick === ownNick(film.room)) return true;
  if (isRequest) film.take({ kind: 'watch-req' }, nick);
  else void film.takeSealed(message);
  return true;
}
