import { currentAccount } from '../../chats/account';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { unapprovedRoomMembers } from '../../omemo/room-recipients';
import { Failure } from '../../platform/failure';
import { fetchMucRoster } from './members';
import { absenceFrom, isMucSendReady, membersAgeMs, notInRoom } from './standing';

/** Not every room tells when somebody absent is removed, and who was removed must not read on. */
const MEMBERS_KEPT_MS = 5 * 60_000;

/**
 * Whether a text has to wait for its room: until the account is in and its members are known, and
 * until the user has agreed to each of them.
 */
export function mustWaitForRoom(room: BareJid): boolean {
  if (absenceFrom(room)) return false;
  return !isMucSendReady(room) || unapprovedIn(room).length > 0;
}

/** Fails while the room would refuse what is sent there, which nobody would hear of. */
export function checkPresence(room: BareJid): void {
  const absence = absenceFrom(room);
  if (absence || !isMucSendReady(room)) throw notInRoom(absence ?? 'unready');
}

/** Everybody who has to be able to read what is written to the room now, present or not. */
export async function getMucOmemoRecipients(room: BareJid): Promise<BareJid[]> {
  checkPresence(room);
  if (membersAgeMs(room) > MEMBERS_KEPT_MS) await fetchMucRoster(room);
  return useSession.getState().getMucMemberBareJids(room);
}

/** Fails when others may read the room than when a text was sealed for it. */
export function checkRecipients(room: BareJid, recipients: readonly string[]): void {
  const now = useSession.getState().getMucMemberBareJids(room);
  if (now.length === recipients.length && now.every((jid) => recipients.includes(jid))) return;
  throw new Failure('members_changed');
}

export function unapprovedIn(room: BareJid): BareJid[] {
  const { jid: account } = currentAccount();
  const members = useSession.getState().getMucMemberBareJids(room);
  return account ? unapprovedRoomMembers(account, room, members) : [];
}
