import { useShallow } from 'zustand/react/shallow';
import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isRoom } from '../../chats/contact-list';
import { type LiveRoom, useLive, useLiveRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { Contact, MucAffiliation } from '../../chats/types';
import { type BareJid, jidLocal } from '../../common/jid';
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

/** Whether the server has put people together here, and none of them can change who belongs to it. */
export function isOwnerless({ mucMembers = [] }: Contact): boolean {
  return mucMembers.length > 0 && mucMembers.every(({ affiliation }) => affiliation === 'member');
}

/** The members who, as far as this device knows, have never been in the room. */
export function useAwaited({ jid: room, mucMembers = [] }: Contact): string[] {
  const members = mucMembers.map(({ jid }) => jid);
  const invited = useChatPrefs((prefs) => prefs.get(room).awaited);
  const withoutDevices = usePeopleWithoutDevices(members);
  const occupants = useLiveRoom(room, (live) => live.occupants);
  const present = [...occupants.values()];
  const absent = members.filter(
    (jid) => !present.includes(jid) && (invited?.includes(jid) || withoutDevices.includes(jid)),
  );
  if (absent.length === 0) return absent;
  // Some may have come and gone while this device was away.
  const said = useSession.getState().messagesWith(room);
  return absent.filter((jid) => !said.some((message) => message.authenticatedSender === jid));
}

/** Everybody besides the account who may read what is written in the chat. */
export function useReaders(contact: Contact): readonly BareJid[] {
  const own = useSession(() => currentAccount().jid);
  return useLive(
    useShallow(() =>
      isRoom(contact)
        ? useSession.getState().getMucMemberBareJids(contact.jid)
        : [contact.jid].filter((jid) => jid !== own),
    ),
  );
}

/** How many people are here, each counted once, however many devices they have here. */
export function countPresent(occupants: LiveRoom['occupants']): number {
  return new Set([...occupants].map(([nick, jid]) => jid ?? nick)).size;
}

/** Members who sleep belong to the room as well. */
export function countPeople(
  { mucMembers = [] }: Contact,
  occupants: LiveRoom['occupants'],
): number {
  return Math.max(countPresent(occupants), mucMembers.length);
}

/** Members and occupants as one list: who is here first, oneself before the others, then by name. */
export function roomPeople(
  { mucMembers = [], mucNick }: Contact,
  occupants: LiveRoom['occupants'],
  own: BareJid,
): RoomPerson[] {
  const people = new Map<string, RoomPerson>();
  for (const [nick, address] of occupants) {
    const jid = address ?? (nick === mucNick ? own : undefined);
    const key = jid ?? `nick:${nick}`;
    // Another of their devices would only bring another nick.
    if (people.has(key)) continue;
    people.set(key, { key, nick, jid, isOnline: true, isSelf: jid === own });
  }
  for (const { jid, nick: savedNick, affiliation } of mucMembers) {
    const present = people.get(jid);
    const nick = present?.nick ?? (savedNick || jidLocal(jid));
    // Somebody else may be here under that nick.
    const isOnline = present !== undefined;
    people.set(jid, { key: jid, nick, jid, affiliation, isOnline, isSelf: jid === own });
  }
  return [...people.values()].sort(
    (a, b) =>
      Number(b.isOnline) - Number(a.isOnline) ||
      Number(b.isSelf) - Number(a.isSelf) ||
      compareNames(a.nick, b.nick),
  );
}
