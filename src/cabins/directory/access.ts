import { currentAccount } from '../../chats/account';
import { ROOM_INVITE_ID_PREFIX } from '../../chats/hidden-bodies';
import { serverNow } from '../../chats/server-clock';
import { NS, newStanzaId, xml } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import { approveFirst, removeFromRoom, setMembership } from '../../messaging/rooms/invitations';
import { affiliationOf, fetchMucRoster } from '../../messaging/rooms/members';
import { dropSentRecords, noteSentRecord } from '../../messaging/sending/sent-records';
import { omemoManager } from '../../omemo/manager';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { forgetMember, rememberRoom } from './catalog';
import { isCabinPin } from './catalog-entries';
import { encodeRoomInvite, type RoomInvite } from './invite';
import { keptInvites } from './kept-invites';
import { isCabinModerator } from './moderation';

/**
 * Asks somebody into a cabin. Only they read what it is called: without devices of theirs to seal it
 * for, nothing happens at all.
 */
export async function inviteToRoom(
  room: BareJid,
  name: string,
  person: BareJid,
  pin?: string,
): Promise<void> {
  const client = requireXmpp();
  const guard = sessionGuard();
  const invites = keptInvites();
  const invite: RoomInvite = {
    v: 1,
    sender: currentAccount().jid,
    recipient: person,
    room,
    name: name.trim(),
    issuedAt: serverNow(),
    nonce: crypto.randomUUID(),
    ...(isCabinPin(pin) && { pin }),
  };
  const id = newStanzaId(ROOM_INVITE_ID_PREFIX);
  const text = encodeRoomInvite(invite);
  const sealed = await omemoManager.encryptMessage(person, text, { messageId: id });
  checkSession(guard);
  if (!sealed?.length) throw new Failure('cabin_invitation_not_sealed');
  await grantRoomAccess(room, person);
  checkSession(guard);
  await rememberRoom(room, name, person, pin).catch((error) => {
    appLog.warn('room', 'catalog save failed', error);
  });
  checkSession(guard);
  noteSentRecord({ id, peer: person, text });
  await client.send(
    xml('message', { type: 'chat', to: person, id }, sealed, xml('store', { xmlns: NS.HINTS })),
  );
  // The archive will bring it back to this device too.
  invites.noteTaken(invite);
  appLog.info('room', 'приглашение отправлено', { room, account: person, locked: isCabinPin(pin) });
}

/** Takes somebody's access away. Whoever is in the cabin then has to leave it. */
export async function revokeRoomAccess(room: BareJid, person: BareJid): Promise<void> {
  const { isCurrent } = currentAccount();
  await removeFromRoom(room, person);
  appLog.info('room', 'доступ снят', { room, account: person });
  if (!isCurrent()) return;
  dropSentRecords(person);
  await forgetMember(room, person).catch((error) => {
    appLog.warn('room', 'catalog member drop failed', error);
  });
}

/** Lets somebody in, and lets them read what is said there. */
async function grantRoomAccess(room: BareJid, person: BareJid): Promise<void> {
  await approveFirst(room, person, () => makeMember(room, person));
  appLog.info('room', 'доступ выдан', { room, account: person });
}

async function makeMember(room: BareJid, person: BareJid): Promise<void> {
  const client = requireXmpp();
  // Who is asked in again keeps the rights they have.
  if (isCabinModerator(affiliationOf(room, person))) return;
  try {
    await setMembership(room, person, 'member');
  } catch (error) {
    if (!(error instanceof Failure) || error.code !== 'members_not_yours') throw error;
    await fetchMucRoster(room);
    if (affiliationOf(room, person)) return;
    // Most rooms let their members bring others in, but only like this.
    const invite = xml('x', { xmlns: NS.MUC_USER }, xml('invite', { to: person }));
    await client.send(xml('message', { to: room, id: newStanzaId('inv') }, invite));
    await fetchMucRoster(room);
    if (!affiliationOf(room, person)) throw error;
  }
}

function checkSession(guard: SessionGuard): void {
  if (!guard.current()) throw new Failure('session_changed');
}
