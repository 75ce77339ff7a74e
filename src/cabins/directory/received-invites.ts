import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { findContact, isRoom } from '../../chats/contact-list';
import { NEUTRAL_CABIN_NAME } from '../../chats/conversation';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import { isNameTaken } from '../../chats/taken-names';
import type { MucAffiliation } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { givenName } from '../../common/text';
import { addBookmarkIfMissing, readBookmarks } from '../../messaging/rooms/bookmarks';
import { fetchRoomName } from '../../messaging/rooms/configuration';
import { isExpected } from '../../messaging/rooms/join';
import { affiliationOf } from '../../messaging/rooms/members';
import { notInRoom, useRoomStandings, whenRoomsAreKnown } from '../../messaging/rooms/standing';
import { readRoomRecipients, saveRoomRecipients } from '../../omemo/room-recipients';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import type { OnlineSession } from '../../session/plan';
import { getXmpp } from '../../session/runtime';
import { loadRoomCatalog, rememberRoom } from './catalog';
import { findCabin } from './catalog-entries';
import { isInviteBetween, isOwnCabin, parseRoomInvite, type RoomInvite } from './invite';
import { addNotice, countNotices, isSeen, showNotices } from './invite-notices';
import { keptInvites } from './kept-invites';
import { isCabinModerator } from './moderation';
import { cabinName, knownCabins } from './names';
import { enterCabin } from './rooms';
import { useCabins } from './state';

/** Nobody fills the list: further invitations wait until the user has seen some of these. */
const UNSEEN_OF_ONE_MAX = 8;

const turns = createQueues();
/** In which connection each invitation was followed last. */
const tries = new Map<string, SessionGuard>();

/**
 * Takes an invitation into a cabin, or the copy of one that an own device has sent. Its key is spent,
 * so it is kept until the cabin is on the list.
 */
export function handleEncryptedRoomInvite(
  text: string,
  from: string,
  to: string,
  historyReplay: boolean,
): void {
  const invite = parseRoomInvite(text);
  const parties = { from: bareJid(from), to: bareJid(to), now: serverNow() };
  const { jid: account } = currentAccount();
  const isOurs = account !== '' && [parties.from, parties.to].includes(account);
  if (!invite || !isOurs || !isInviteBetween(invite, parties) || !isOwnCabin(invite.room)) {
    appLog.info('room', 'cabin invitation ignored', { from, room: invite?.room });
    return;
  }
  const invites = keptInvites();
  if (!invites.isNew(invite)) return;
  invites.keep(invite, historyReplay);
  void followInvites();
}

/**
 * Online step. Who invites has often just asked to become a contact, so an invitation is kept until
 * they are one.
 */
export function followCabinInvites({ guard }: OnlineSession): void {
  const stop = useSession.subscribe(({ contacts }, before) => {
    if (!guard.current()) stop();
    else if (contacts !== before.contacts && keptInvites().all().length > 0) void followInvites();
  });
  void whenRoomsAreKnown().then(() => {
    if (!guard.current()) return;
    showNotices();
    void followInvites();
  });
}

function followInvites(): Promise<void> {
  return turns.run('invites', async () => {
    if (!useRoomStandings.getState().isComplete) return;
    for (const { invite, isPast } of keptInvites().all()) {
      const guard = sessionGuard();
      if (!isFromFriend(invite) || tries.get(invite.nonce)?.current()) continue;
      if (countNotices(invite.sender) >= UNSEEN_OF_ONE_MAX) continue;
      tries.set(invite.nonce, guard);
      try {
        await follow(invite, { isPast, guard });
      } catch (error) {
        appLog.warn('room', 'encrypted invitation could not be saved', error);
      }
      if (!guard.current()) return;
    }
  });
}

async function follow(
  invite: RoomInvite,
  { isPast, guard }: { isPast: boolean; guard: SessionGuard },
): Promise<void> {
  const { room, sender, recipient, pin } = invite;
  const { jid: account } = currentAccount();
  const invites = keptInvites();
  const isOwn = sender === account;
  const isWelcome = invites.isNew(invite) && (await isStillWelcome(invite));
  if (!guard.current()) return;
  if (!isWelcome) {
    invites.drop(invite);
    return;
  }
  const known = findCabin(await loadRoomCatalog(), room);
  if (!guard.current()) return;
  // Another device may have noted it, without a name.
  const wasListed = knownCabins().includes(room);
  const rights = isOwn || !wasListed ? 'owner' : await rightsThere(invite);
  if (!guard.current()) return;
  if (!rights) {
    appLog.info('room', 'cabin invitation from outside ignored', { from: sender, room });
    invites.drop(invite);
    return;
  }
  // What a cabin on the list is called isn't for every guest to say.
  if (!known || isCabinModerator(rights)) {
    // What this device knows is no older than what another one told somebody else.
    const isNewest = isOwn || (known?.namedAt ?? 0) > invite.issuedAt;
    const name = (isNewest && known?.name) || titleOf(invite);
    await rememberRoom(room, name, isOwn ? recipient : undefined, pin);
  }
  if (!guard.current()) return;
  await enterCabin(room);
  if (!guard.current()) return;
  // The user may have left it in the meantime, or the room has said no after all.
  const isListed = () => findCabin(useCabins.getState().cabins, room) !== undefined;
  if (isListed()) {
    // In a cabin that the user knows already, they agree to each person themselves.
    const isFirst = !wasListed || readRoomRecipients(account, room).length === 0;
    if (isOwn || isFirst) approve(room, isOwn ? recipient : sender);
    await addBookmarkIfMissing(room, NEUTRAL_CABIN_NAME, false);
    if (!guard.current()) return;
  }
  invites.noteTaken(invite);
  invites.drop(invite);
  const isNews = !isOwn && !(isPast && known) && !isSeen(invite);
  appLog.info('room', 'каюта в списке', { room, from: sender, isNews });
  if (isNews && isListed()) addNotice({ ...invite, name: cabinName(room) });
}

/** Whoever makes a cabin can call it like another one, so the second of a name says first whose it is. */
export function titleOf({
  room,
  name,
  sender,
}: Pick<RoomInvite, 'room' | 'name' | 'sender'>): string {
  // Without one the list would show what its maker has written into the address.
  const title = givenName(name) || NEUTRAL_CABIN_NAME;
  const isOwn = sender === currentAccount().jid;
  const isTaken = !isOwn && isNameTaken(title, room, useSession.getState());
  return isTaken ? `${chatName(sender)} · ${title}` : title;
}

/** The sender's rights in a cabin that is on the list already; "" for somebody from outside. */
async function rightsThere({ room, sender, pin }: RoomInvite): Promise<MucAffiliation | ''> {
  let answer = await enterCabin(room);
  if (answer === 'password' && pin) answer = await enterCabin(room, pin);
  if (answer !== 'in') throw notInRoom(answer);
  return affiliationOf(room, sender);
}

/** Who invites, or was invited, may read there, unless they were taken out since. */
function approve(room: BareJid, person: BareJid): void {
  const { jid: account } = currentAccount();
  if (!useSession.getState().getMucMemberBareJids(room).includes(person)) return;
  saveRoomRecipients(account, room, [...readRoomRecipients(account, room), account, person]);
}

/** Either the account's own, or from somebody whom the user has made a contact. */
function isFromFriend({ sender }: RoomInvite): boolean {
  const contact = findContact(useSession.getState().contacts, sender);
  const isContact = ['both', 'to'].includes(contact?.subscription ?? 'none') && !isRoom(contact);
  return isContact || sender === currentAccount().jid;
}

/**
 * Whoever was away for some days finds invitations into cabins that are gone, that no longer let them
 * in, or that they have left on another device.
 */
async function isStillWelcome(invite: RoomInvite): Promise<boolean> {
  const { room, sender } = invite;
  const client = getXmpp();
  if (!client) return true;
  const [serverName, isLetIn] = await Promise.all([fetchRoomName(room), isExpected(room)]);
  if (serverName === null || !isLetIn) return false;
  // Until one of the account's devices has taken it in, no bookmark can be expected.
  const wasListed = sender === currentAccount().jid || isSeen(invite);
  if (!wasListed) return true;
  const { rooms, isComplete } = await readBookmarks(client);
  return !isComplete || rooms.some(({ jid }) => jid === room);
}
