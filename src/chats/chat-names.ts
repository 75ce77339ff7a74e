import { type BareJid, jidDomain, jidLocal, readableJid } from '../common/jid';
import { isRoom, isStranger } from './contact-list';
import { liveRoom } from './live-rooms';
import type { Contact } from './types';

/** The name of the own account's chat with itself. */
export const SAVED_MESSAGES_NAME = 'Избранное';

const SHOWN_MEMBERS = 2;
const LONGEST_DOMAIN = 24;

export type NicknameOf = (jid: BareJid) => string | undefined;

export function chatDisplayName(
  contact: Contact,
  ownJid: BareJid | null | undefined,
  nicknameOf: NicknameOf,
): string {
  const nickname = nicknameOf(contact.jid);
  if (nickname) return nickname;
  if (contact.jid === ownJid || contact.name === SAVED_MESSAGES_NAME) {
    return SAVED_MESSAGES_NAME;
  }
  const membersName = isAutoNamedRoom(contact)
    ? roomNameFromMembers(contact, ownJid, nicknameOf)
    : null;
  const local = jidLocal(contact.jid);
  if (!isRoom(contact) && contact.name === (local || contact.jid)) {
    return isStranger(contact)
      ? shownAddress(contact.jid, ownJid)
      : addressName(contact.jid, ownJid);
  }
  return membersName || contact.name || local || contact.jid;
}

/**
 * What stands for a person whom the user has given no name. On another server anybody can have an
 * address that begins like a relative's.
 */
export function addressName(jid: BareJid, ownJid: BareJid | null | undefined): string {
  const isNeighbour = jidDomain(jid) === jidDomain(ownJid ?? '');
  const local = isNeighbour ? jidLocal(jid) : '';
  return local ? readableJid(local) : shownAddress(jid, ownJid);
}

/**
 * An address where little room may cut it: only the end of a domain says whose it is, and it can begin
 * like the own one.
 */
export function shownAddress(jid: BareJid, ownJid: BareJid | null | undefined): string {
  const address = readableJid(jid);
  const domainAt = address.indexOf('@') + 1;
  const domain = address.slice(domainAt);
  const own = jidDomain(ownJid ?? '');
  const end = domain.slice(domain.startsWith(`${own}.`) ? own.length : 0).slice(-LONGEST_DOMAIN);
  return end === domain ? address : `${address.slice(0, domainAt)}…${end}`;
}

/** A room that nobody named: it still shows the address that a client made up for it. */
function isAutoNamedRoom(contact: Contact): boolean {
  const local = jidLocal(contact.jid);
  const name = contact.name.trim().toLowerCase();
  return isRoom(contact) && (name === '' || name === local) && isGeneratedRoomName(local);
}

function isGeneratedRoomName(name: string): boolean {
  return /^room-[a-z0-9]+$/.test(name) || /^[-_]?(?=[a-z0-9]{8,}$)[a-z0-9]*\d[a-z]/.test(name);
}

/** A room's name made of the people in it, or null when nobody is known. */
function roomNameFromMembers(
  contact: Contact,
  ownJid: BareJid | null | undefined,
  nicknameOf: NicknameOf,
): string | null {
  const members = new Map<string, string>();
  const nameOf = (jid: BareJid) => nicknameOf(jid) || addressName(jid, ownJid);
  for (const { jid } of contact.mucMembers ?? []) {
    if (!jid || jid === ownJid || members.has(jid)) continue;
    members.set(jid, nameOf(jid));
  }
  // Anybody may take any nick, also a relative's name.
  const present = [...liveRoom(contact.jid).occupants]
    .filter(([nick]) => nick !== contact.mucNick)
    .map(([nick, jid]) => (jid ? nameOf(jid) : `кто-то (${nick})`));
  const names = (members.size > 0 ? [...members.values()] : present)
    .map((name) => name.trim())
    .filter(Boolean);
  if (names.length === 0) return null;
  // With one name it would pass for the chat with that person, and others may write there as well.
  if (names.length === 1) return `Группа · ${names[0]}`;
  const shown = names.slice(0, SHOWN_MEMBERS).join(', ');
  return names.length > SHOWN_MEMBERS ? `${shown} и ещё ${names.length - SHOWN_MEMBERS}` : shown;
}
