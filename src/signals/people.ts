import { currentAccount } from '../chats/account';
import { findContact, isRoom } from '../chats/contact-list';
import { isCabinJid } from '../chats/conversation';
import { liveRoom, useLive } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { type BareJid, bareJid, jidResource } from '../common/jid';
import { isApprovedRoomRecipient } from '../omemo/room-recipients';
import { Failure } from '../platform/failure';

/** How long a room may take to let the account back in. What is sealed stays valid for longer. */
const REENTRY_LIMIT_MS = 60_000;
/** Strangers in a room could send any number. */
const MAX_WAITING = 64;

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

let waitingCount = 0;

/**
 * After a break a room passes messages on before it has told who is in it, and no archive keeps what
 * steers it. Its first answer may be about the own account alone.
 */
export function whenOccupantIsKnown(from: string): Promise<void> {
  const isKnown = () => !findRoom(from) || personBehind(from) !== null;
  if (isKnown() || waitingCount >= MAX_WAITING) return Promise.resolve();
  waitingCount += 1;
  return new Promise((resolve) => {
    const end = () => {
      waitingCount -= 1;
      clearTimeout(timer);
      for (const stop of stops) stop();
      resolve();
    };
    const timer = setTimeout(end, REENTRY_LIMIT_MS);
    const look = () => {
      if (isKnown()) end();
    };
    const stops = [useSession.subscribe(look), useLive.subscribe(look)];
  });
}
