import { type AccountRecord, accountRecord } from '../chats/account-record';
import { isRoom } from '../chats/contact-list';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { Failure } from '../platform/failure';

const MAX_RECIPIENTS = 256;
const MAX_JID_LENGTH = 3071;

/** Tells the window that somebody may read a room now, or no longer. */
export const ROOM_RECIPIENTS_EVENT = 'orvanta-room-recipients';

type Recipients = readonly BareJid[];

/** The people whom the user lets read what is written in a room, whoever the server says is in it. */
export function readRoomRecipients(account: BareJid, room: BareJid): Recipients {
  return recipientsOf(account, room).read();
}

export function saveRoomRecipients(account: BareJid, room: BareJid, jids: Recipients): void {
  const recipients = [...new Set(jids)].sort();
  if (![account, room].every(isBareJidSyntax) || !isRecipientList(recipients)) {
    throw new Failure('members_unchecked');
  }
  if (!recipientsOf(account, room).write(recipients)) {
    throw new Failure('members_not_saved');
  }
  window.dispatchEvent(new Event(ROOM_RECIPIENTS_EVENT));
}

/** Whoever of these comes back needs the user's consent again. */
export function dropRoomRecipients(account: BareJid, room: BareJid, jids: Recipients): void {
  const approved = readRoomRecipients(account, room);
  const others = approved.filter((jid) => !jids.includes(jid));
  if (others.length < approved.length) saveRoomRecipients(account, room, others);
}

/** For each room on the list, as a record for another device. */
export function allRoomRecipients(account: BareJid): Record<string, Recipients> {
  const rooms = useSession.getState().contacts.filter(isRoom);
  const lists = rooms.map(({ jid }) => [jid, readRoomRecipients(account, jid)] as const);
  return Object.fromEntries(lists.filter(([, recipients]) => recipients.length > 0));
}

/** Takes over such a record. What the user has decided on this device counts more. */
export function restoreRoomRecipients(account: BareJid, stored: Record<string, unknown>): void {
  for (const [address, recipients] of Object.entries(stored)) {
    const room = bareJid(address);
    if (!isRecipientList(recipients) || !isBareJidSyntax(room)) continue;
    const record = recipientsOf(account, room);
    if (record.read().length === 0) record.write(recipients.map(bareJid));
  }
  window.dispatchEvent(new Event(ROOM_RECIPIENTS_EVENT));
}

/** Whoever is in the room without the user's consent; nothing may be written there until it's empty. */
export function unapprovedRoomMembers(
  account: BareJid,
  room: BareJid,
  members: Recipients,
): BareJid[] {
  const approved = new Set([account, ...readRoomRecipients(account, room)]);
  return [...new Set(members)].filter((member) => !approved.has(member));
}

export function isApprovedRoomRecipient(account: BareJid, room: BareJid, jid: BareJid): boolean {
  return unapprovedRoomMembers(account, room, [jid]).length === 0;
}

function recipientsOf(account: BareJid, room: BareJid): AccountRecord<Recipients> {
  return accountRecord(account, 'orvanta.omemo.roomRecipients.v1:', readRecipients, room);
}

function readRecipients(stored: unknown): Recipients {
  return isRecipientList(stored) ? stored.map(bareJid) : [];
}

function isRecipientList(value: unknown): value is string[] {
  return (
    Array.isArray(value) &&
    value.length <= MAX_RECIPIENTS &&
    value.every((jid) => typeof jid === 'string' && isBareJidSyntax(jid))
  );
}

function isBareJidSyntax(jid: string): boolean {
  return jid.length <= MAX_JID_LENGTH && /^[^\s/@]+@[^\s/@]+$/.test(jid);
}
