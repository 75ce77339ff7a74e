import { findContact, isRoom } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { isLikelyMucJid } from '../rooms/address';

export interface SendTarget {
  isGroup: boolean;
  /** The own nick in the room. */
  mucNick: string | undefined;
}

export function sendTarget(jid: BareJid): SendTarget {
  const contact = findContact(useSession.getState().contacts, jid);
  const isGroup = isRoom(contact) || isLikelyMucJid(jid);
  return { isGroup, mucNick: isGroup ? contact?.mucNick : undefined };
}
