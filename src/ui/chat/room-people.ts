import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import type { Contact, MucAffiliation } from '../../chats/types';
import { type BareJid, bareJid, jidLocal } from '../../common/jid';
import { compareNames } from '../../common/text';
import { usePeopleWithoutDevices } from '../../omemo/devices-to-check';

/** Somebody who belongs to a room or is in it now. */
export interface RoomPerson {
  key: string;
  nick: string;
  /** Where the room tells it. */
  jid?: BareJid;
  affiliation?: MucAffiliation;
  isOnline: boolean;
  isSelf: boolean;
}

/** Whether the account may invite people to the room, and take them out. */
export function mayChangeMembers({ mucMembers = [] }: Contact, own: BareJid): boolean {
  return mucMembers.some(({ jid, affiliation }) => jid === own && affiliation !== 'member');
}

/** The members who, as far as this device knows, have never been in the room. */
export function useAwaited({
  jid: room,
  mucMembers = [],
  mucOccupantJids = {},
}: Contact): string[] {
  const members = mucMembers.map(({ jid }) => jid);
  const invited = useChatPrefs((prefs) => prefs.get(room).awaited);
  const withoutDevices = usePeopleWithoutDevices(members);
  const present = Object.values(mucOccupantJids).map(bareJid);
  const absent = members.filter(
    (jid) => !present.includes(jid) && (invited?.includes(jid) || withoutDevices.includes(jid)),
  );
  if (absent.length === 0) return absent;
  // Some may have come and gone while this device was away.
  const said = useSession.getState().messagesWith(room);
  return absent.filter((jid) => !said.some((message) => message.authenticatedSender === jid));
}

/** Members who sleep belong to the room as well. */
export function countPeople({ mucOccupants = [], mucMembers = [] }: Contact): number {
  return Math.max(mucOccupants.length, mucMembers.length);
}

/** Members and occupants as one list: who is here first, oneself before the others, then by name. */
export function roomPeople(room: Contact, own: BareJid): RoomPerson[] {
  const { mucMembers = [], mucOccupants = [], mucOccupantJids = {}, mucNick } = room;
  const nickByJid = new Map(
    Object.entries(mucOccupantJids).map(([nick, jid]) => [bareJid(jid), nick]),
  );
  const people = new Map<string, RoomPerson>();
  for (const { jid, nick: savedNick, affiliation } of mucMembers) {
    const presentNick = nickByJid.get(jid);
    const nick = presentNick ?? (savedNick || jidLocal(jid));
    const isOnline = presentNick !== undefined || mucOccupants.includes(nick);
    people.set(jid, { key: jid, nick, jid, affiliation, isOnline, isSelf: jid === own });
  }
  const jidByNick = new Map(Object.entries(mucOccupantJids));
  for (const nick of mucOccupants) {
    const address = jidByNick.get(nick) ?? (nick === mucNick ? own : undefined);
    const jid = address ? bareJid(address) : undefined;
    const key = jid || `nick:${nick}`;
    const isSelf = jid === own || nick === mucNick;
    const known = people.get(key);
    people.set(
      key,
      known ? { ...known, nick, isOnline: true } : { key, nick, jid, isOnline: true, isSelf },
    );
  }
  return [...people.values()].sort(
    (a, b) =>
      Number(b.isOnline) - Number(a.isOnline) ||
      Number(b.isSelf) - Number(a.isSelf) ||
      compareNames(a.nick, b.nick),
  );
}
