import { isCabinJid } from '../../chats/conversation';
import { ROOM_INVITE_PREFIX } from '../../chats/hidden-bodies';
import { type BareJid, bareJid, jidDomain } from '../../common/jid';
import { isRecord } from '../../common/record';
import { mucServiceHost } from '../../messaging/rooms/address';
import { parseJson } from '../../platform/stored-text';
import { isCabinPin } from './catalog-entries';

const MAX_LENGTH = 12_000;
const MAX_NAME_LENGTH = 180;
const MAX_JID_LENGTH = 3071;
const KEYS = ['v', 'sender', 'recipient', 'room', 'name', 'issuedAt', 'nonce', 'pin'];
/** People's clocks differ. */
const MAX_AHEAD_MS = 5 * 60_000;
const GOOD_FOR_MS = 7 * 24 * 3_600_000;

/** What only the invited person reads. It is bound to them, to its sender and to its time. */
export interface RoomInvite {
  v: 1;
  sender: BareJid;
  recipient: BareJid;
  room: BareJid;
  name: string;
  issuedAt: number;
  nonce: string;
  pin?: string;
}

export function encodeRoomInvite(invite: RoomInvite): string {
  const text = ROOM_INVITE_PREFIX + JSON.stringify(invite);
  if (!parseRoomInvite(text)) throw new Error('Invalid encrypted room invitation');
  return text;
}

/** null for everything that isn't exactly an invitation. */
export function parseRoomInvite(text: string): RoomInvite | null {
  if (!text.startsWith(ROOM_INVITE_PREFIX) || text.length > MAX_LENGTH) return null;
  return readRoomInvite(parseJson(text.slice(ROOM_INVITE_PREFIX.length)));
}

export function readRoomInvite(invite: unknown): RoomInvite | null {
  return isRoomInvite(invite) ? { ...invite, room: bareJid(invite.room) } : null;
}

/** Whether it is from this person to this one, and neither old nor from the future. */
export function isInviteBetween(
  invite: RoomInvite,
  { from, to, now }: { from: BareJid; to: BareJid; now: number },
): boolean {
  const { sender, recipient, issuedAt } = invite;
  const ageMs = now - issuedAt;
  const isFresh = ageMs >= -MAX_AHEAD_MS && ageMs <= GOOD_FOR_MS;
  return sender === from && recipient === to && from !== to && isFresh;
}

/** Cabins are on the own server; a room elsewhere would show its owner who comes. */
export function isOwnCabin(room: BareJid): boolean {
  return isCabinJid(room) && jidDomain(room) === mucServiceHost();
}

function isRoomInvite(value: unknown): value is RoomInvite {
  if (!isRecord(value) || !Object.keys(value).every((key) => KEYS.includes(key))) return false;
  const { v, sender, recipient, room, name, issuedAt, nonce, pin } = value;
  return (
    v === 1 &&
    [sender, recipient, room].every(isInviteJid) &&
    typeof name === 'string' &&
    name.trim() !== '' &&
    name.length <= MAX_NAME_LENGTH &&
    Number.isFinite(issuedAt) &&
    typeof nonce === 'string' &&
    /^[0-9a-f-]{32,64}$/i.test(nonce) &&
    (!Object.hasOwn(value, 'pin') || isCabinPin(pin))
  );
}

function isInviteJid(jid: unknown): boolean {
  return typeof jid === 'string' && jid.length <= MAX_JID_LENGTH && /^[^\s/@]+@[^\s/@]+$/.test(jid);
}
