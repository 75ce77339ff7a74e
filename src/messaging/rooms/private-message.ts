import { findContact, isRoom } from '../../chats/contact-list';
import { type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid, jidDomain, jidResource } from '../../common/jid';
import { appLog } from '../../platform/log';
import { isLikelyMucJid, mucServiceHost } from './address';

/** Whether a message went through a room, but to one person in it alone. */
export function isPrivateInRoom({ attrs: { type, from = '', to = '' } }: XmlElement): boolean {
  return type !== 'groupchat' && type !== 'error' && (isOccupant(from) || isOccupant(to));
}

/**
 * Such a message as if it had come directly: in the chat of the room it would seem to be said before
 * everybody. null when nobody can tell who the other person is. Others stay as they are.
 */
export function asDirectMessage(message: XmlElement): XmlElement | null {
  if (!isPrivateInRoom(message)) return withoutForeignWords(message);
  const from = personAt(message.attrs.from);
  const to = personAt(message.attrs.to);
  if (from !== null && to !== null) {
    return xml('message', { ...message.attrs, from, to }, message.children);
  }
  appLog.warn('msg', 'private room message without a known person', { id: message.attrs.id });
  return null;
}

/**
 * A room itself tells one person alone only of invitations. It also passes on whatever their senders
 * wrote beside them, even what strangers write beside a refusal, and nothing of that was said in it.
 */
export function withoutForeignWords(message: XmlElement): XmlElement {
  const { type, from = '' } = message.attrs;
  const isToOne = type !== 'groupchat' && type !== 'error';
  if (!isToOne || jidResource(from) || !isRoomAddress(from)) return message;
  const own = [...message.getChildren('x'), ...message.getChildren('delay')];
  return xml('message', message.attrs, own);
}

function personAt(address = ''): string | null {
  if (!isOccupant(address)) return address;
  // Another server's room could name anybody.
  if (jidDomain(address) !== mucServiceHost()) return null;
  return useSession.getState().resolveMucOccupantJid(bareJid(address), jidResource(address));
}

function isOccupant(address: string): boolean {
  return jidResource(address) !== '' && isRoomAddress(address);
}

function isRoomAddress(address: string): boolean {
  return isLikelyMucJid(address) || isRoom(findContact(useSession.getState().contacts, address));
}
