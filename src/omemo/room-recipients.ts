import { bareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { readStoredJson, storedText } from '../platform/stored-text';

const KEY_PREFIX = 'orvanta.omemo.roomRecipients.v1:';
const MAX_RECIPIENTS = 256;
const MAX_JID_LENGTH = 3071;

/** Tells the window that somebody may read a room now, or no longer. */
export const ROOM_RECIPIENTS_EVENT = 'orvanta-room-recipients';

/** The people whom the user lets read what is written in a room, whoever the server says is in it. */
export function readRoomRecipients(account: string, room: string): string[] {
  if (!isBareJidSyntax(account) || !isBareJidSyntax(room)) return [];
  const stored = readStoredJson(storedText, storageKey(account, room));
  return isRecipientList(stored) ? stored : [];
}

export function saveRoomRecipients(account: string, room: string, jids: readonly string[]): void {
  const recipients = [...new Set(jids.map(bareJid))].sort();
  if (!isBareJidSyntax(account) || !isBareJidSyntax(room) || !isRecipientList(recipients)) {
    throw new Failure('members_unchecked');
  }
  const key = storageKey(account, room);
  const text = JSON.stringify(recipients);
  storedText.write(key, text);
  if (storedText.read(key) !== text) throw new Failure('members_not_saved');
  window.dispatchEvent(new Event(ROOM_RECIPIENTS_EVENT));
}

/** Whoever is in the room without the user's consent; nothing may be written there until it's empty. */
export function unapprovedRoomMembers(
  account: string,
  room: string,
  members: readonly string[],
): string[] {
  const own = bareJid(account);
  const approved = new Set([own, ...readRoomRecipients(own, bareJid(room))]);
  return [...new Set(members.map(bareJid))].filter((member) => !approved.has(member));
}

export function isApprovedRoomRecipient(account: string, room: string, jid: string): boolean {
  return unapprovedRoomMembers(account, room, [jid]).length === 0;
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

function storageKey(account: string, room: string): string {
  return `${KEY_PREFIX}${account.toLowerCase()}:${room.toLowerCase()}`;
}
