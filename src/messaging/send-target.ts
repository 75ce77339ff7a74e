import { bareJid, jidDomain } from '../common/jid';
import { findContact, isRoom } from '../session/contact-list';
import { useSession } from '../session/store';

export interface SendTarget {
  isGroup: boolean;
  /** The own nick in the room. */
  mucNick: string | undefined;
}

export function sendTarget(jid: string): SendTarget {
  const contact = findContact(useSession.getState().contacts, jid);
  const isGroup = isRoom(contact) || isLikelyMucJid(jid);
  return { isGroup, mucNick: isGroup ? contact?.mucNick : undefined };
}

/** Rooms live on domains of their own, so an address tells it before the room is on the list. */
function isLikelyMucJid(jid: string): boolean {
  return /^muc\.|conference|groups\./.test(jidDomain(bareJid(jid)));
}
