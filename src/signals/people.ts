import { currentAccount } from '../chats/account';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { liveRoom } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { isApprovedRoomRecipient } from '../omemo/room-recipients';
import { Failure } from '../platform/failure';

export function findRoom(jid: string): Contact | undefined {
  const contact = findContact(useSession.getState().contacts, jid);
  return isRoom(contact) ? contact : undefined;
}

/** The address that this device has in a room. */
export function ownRoomRoute(room: Contact | undefined): string | null {
  return room?.mucNick ? `${room.jid}/${room.mucNick}` : null;
}

/** The person behind an address; in a room only somebody whom the user lets read it. */
export function personBehind(jid: string): BareJid | null {
  const room = findRoom(jid);
  if (!room) return bareJid(jid);
  const person = useSession.getState().resolveMucOccupantJid(room.jid, jidResource(jid));
  const { jid: account } = currentAccount();
  return person && isApprovedRoomRecipient(account, room.jid, person) ? person : null;
}

/** Everybody who may read what is sealed for a room. Fails while somebody there is unknown. */
export function readersOf(room: Contact): BareJid[] {
  const { getMucMemberBareJids, resolveMucOccupantJid } = useSession.getState();
  const isCabin = isCabinJid(room.jid);
  const nicks = [...liveRoom(room.jid).occupants.keys()];
  const others = nicks.filter((nick) => nick !== room.mucNick);
  if (others.some((nick) => !resolveMucOccupantJid(room.jid, nick))) {
    throw new Failure('members_unknown', isCabin ? 'каюты' : 'чата');
  }
  const members = getMucMemberBareJids(room.jid);
  if (members.length === 0) {
    throw new Failure('members_unapproved', isCabin ? 'каюте' : 'чате');
  }
  return members;
}
