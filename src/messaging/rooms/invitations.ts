import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { serverNow } from '../../chats/server-clock';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, bareJid, jidDomain } from '../../common/jid';
import { showToast } from '../../kit/toast';
import {
  dropRoomRecipients,
  readRoomRecipients,
  saveRoomRecipients,
} from '../../omemo/room-recipients';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import type { OnlineSession } from '../../session/plan';
import { getXmpp, requireXmpp } from '../../session/runtime';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { mucServiceHost } from './address';
import { noteInvited } from './awaited';
import { addBookmarkIfMissing } from './bookmarks';
import { fetchRoomName, mucRoomExists, readRoomName } from './configuration';
import { isExpected, joinMuc, quitRoom } from './join';
import { type Invitation, keptInvitations } from './kept-invitations';
import { addOpenInvitation, removeOpenInvitation } from './open-invitations';
import { absenceFrom, isOnlyForNow, useRoomStandings, whenRoomsAreKnown } from './standing';

/** In which connection an invitation was followed last, by room. */
const tries = new Map<string, SessionGuard>();

/**
 * Makes a person a member, so that all messages are sealed for them from now on, and tells them.
 * Members who haven't come in can be told again.
 * Only owners and admins may.
 */
export async function inviteToRoom(room: BareJid, person: BareJid): Promise<void> {
  await approveFirst(room, person, () => setMembership(room, person, 'member'));
  const invite = xml('invite', { to: person });
  const message = { to: room, id: newStanzaId('inv') };
  await getXmpp()?.send(xml('message', message, xml('x', { xmlns: NS.MUC_USER }, invite)));
  noteInvited(room, person);
  appLog.info('room', 'приглашение отправлено', { room, account: person });
}

/**
 * Lets somebody read a room before `letIn` brings them there: the room tells everybody at once, and the
 * user would be asked about the person they invite.
 */
export async function approveFirst(
  room: BareJid,
  person: BareJid,
  letIn: () => Promise<void>,
): Promise<void> {
  const { jid: account } = currentAccount();
  const approved = readRoomRecipients(account, room);
  const added = [account, person].filter((jid) => !approved.includes(jid));
  saveRoomRecipients(account, room, [...approved, ...added]);
  try {
    await letIn();
  } catch (error) {
    dropRoomRecipients(account, room, added);
    throw error;
  }
}

/** Calls a member who has left. Anybody in the room may do that, and it changes no rights. */
export async function callBack(room: BareJid, person: BareJid): Promise<void> {
  const invitation = xml('x', { xmlns: NS.DIRECT_INVITATION, jid: room });
  await requireXmpp().send(xml('message', { to: person, id: newStanzaId('inv') }, invitation));
}

/** Takes a person out of a room; whatever is written later isn't for them. */
export async function removeFromRoom(room: BareJid, person: BareJid): Promise<void> {
  const { jid: account } = currentAccount();
  await setMembership(room, person, 'none');
  dropRoomRecipients(account, room, [person]);
}

/** Whether the stanza is an invitation to a room. One from a contact is followed without asking. */
export function takeInvitation(
  stanza: XmlElement,
  { historyReplay, archiveTs }: { historyReplay?: boolean; archiveTs?: number },
): boolean {
  const invitation = readInvitation(stanza);
  if (!invitation) return false;
  if (!historyReplay) noteInvitation(invitation, archiveTs);
  return true;
}

/**
 * Online step. Who invites has often just asked to become a contact, so an invitation is kept until
 * they are one, and until the account has found its way into the room.
 */
export function followInvitations({ guard }: OnlineSession): void {
  const stop = useSession.subscribe(({ contacts }, before) => {
    if (!guard.current()) stop();
    else if (contacts !== before.contacts) followKept();
  });
  void whenRoomsAreKnown().then(followKept);
}

/** An invitation that the room passes on, or one that its sender writes directly. */
function readInvitation(stanza: XmlElement): Omit<Invitation, 'at'> | null {
  const { from = '', type } = stanza.attrs;
  if (type === 'groupchat' || type === 'error') return null;
  const passedOn = stanza.getChild('x', NS.MUC_USER)?.getChild('invite')?.attrs.from;
  if (passedOn && !from.includes('/')) return { room: bareJid(from), from: bareJid(passedOn) };
  const direct = stanza.getChild('x', NS.DIRECT_INVITATION)?.attrs.jid;
  return direct ? { room: bareJid(direct), from: bareJid(from) } : null;
}

function noteInvitation({ room, from }: Omit<Invitation, 'at'>, sentAt?: number): void {
  const invitations = keptInvitations();
  const isPossible =
    jidDomain(room) === mucServiceHost() && !isCabinJid(room) && from !== currentAccount().jid;
  if (!isPossible || !invitations.isNew(room, sentAt)) {
    appLog.info('room', 'invitation ignored', { room, from, isPossible });
    return;
  }
  invitations.keep({ room, from, at: sentAt ?? serverNow() });
  tries.delete(room);
  followKept();
}

/** Follows the invitations of contacts. Strangers can't put anybody into a room. */
function followKept(): void {
  const invitations = keptInvitations();
  const kept = invitations.all();
  if (kept.length === 0 || !useRoomStandings.getState().isComplete) return;
  const { contacts } = useSession.getState();
  const friends = contacts.filter(isFriend);
  for (const invitation of kept) {
    const { room, from } = invitation;
    const host = findContact(friends, from);
    if (!host || tries.get(room)?.current()) continue;
    const guard = sessionGuard();
    tries.set(room, guard);
    // One that is on the list already makes it no longer.
    const isListed = findContact(contacts, room) !== undefined;
    if (!isListed && !invitations.mayFollow(invitation)) {
      void askUser(invitation, guard);
      continue;
    }
    invitations.agree(invitation);
    follow(room, host, guard).catch((error) => {
      appLog.warn('room', 'invitation not followed', error);
    });
  }
}

async function askUser(invitation: Invitation, guard: SessionGuard): Promise<void> {
  const { room } = invitation;
  const [name, isWelcome] = await Promise.all([fetchRoomName(room), isExpected(room)]);
  if (!guard.current()) return;
  // The archive repeats old ones, also to rooms that the user has left on another device.
  if (name === null || !isWelcome) keptInvitations().drop(room);
  else addOpenInvitation({ ...invitation, name });
}

/** The user comes along. */
export function acceptInvitation(invitation: Invitation): void {
  closeInvitation(invitation);
  keptInvitations().agree(invitation);
  followKept();
}

/** Whoever has invited sees that the user doesn't come. */
export async function declineInvitation(invitation: Invitation): Promise<void> {
  const { room } = invitation;
  closeInvitation(invitation);
  keptInvitations().noteAccepted(room);
  keptInvitations().drop(room);
  await quitRoom(room);
}

function closeInvitation({ room }: Invitation): void {
  removeOpenInvitation(room);
  tries.delete(room);
}

async function follow(room: BareJid, host: Contact, guard: SessionGuard): Promise<void> {
  const { jid: account } = currentAccount();
  const invitations = keptInvitations();
  const exists = await mucRoomExists(room);
  if (!guard.current()) return;
  // A new device finds old invitations in the archive, and has the room from the bookmarks. Nor may
  // they bring back a room that has vanished since.
  if (exists === false || !absenceFrom(room)) {
    invitations.drop(room);
    return;
  }
  invitations.noteAccepted(room);
  saveRoomRecipients(account, room, [...readRoomRecipients(account, room), account, host.jid]);
  const isListed = findContact(useSession.getState().contacts, room) !== undefined;
  if (!(await joinMuc(room))) {
    // The user has left since, or was removed.
    const absence = absenceFrom(room);
    if (absence && !isOnlyForNow(absence)) invitations.drop(room);
    if (!isListed) useSession.getState().removeChatLocal(room);
    return;
  }
  await readRoomName(room);
  const name = findContact(useSession.getState().contacts, room)?.name;
  // Whoever has left again at once must not find the room back at the next login.
  if (name !== undefined) await addBookmarkIfMissing(room, name, true);
  // Without the bookmark the next connection would leave the account outside.
  if (!guard.current()) return;
  invitations.drop(room);
  if (name === undefined) return;
  showToast(`${chatName(host.jid)} зовёт вас в «${name}». Чат уже в вашем списке.`);
}

/** Either the user or the other person has said yes to the other. */
function isFriend({ subscription = 'none' }: Contact): boolean {
  return subscription !== 'none';
}

/** Only owners and admins may. */
export async function setMembership(
  room: BareJid,
  person: BareJid,
  affiliation: 'member' | 'none',
): Promise<void> {
  const client = requireXmpp();
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, xml('item', { affiliation, jid: person }));
  try {
    await client.iqCaller.request(
      xml('iq', { type: 'set', to: room, id: newStanzaId('rmem') }, query),
    );
  } catch (error) {
    const isForbidden =
      error instanceof StanzaRefusal && ['forbidden', 'not-allowed'].includes(error.condition);
    throw isForbidden ? new Failure('members_not_yours') : error;
  }
}
