import { type BareJid, bareJid, jidLocal } from '../common/jid';
import { compareNames, cutText, givenName } from '../common/text';
import { runSteps } from '../platform/steps';
import { currentAccount } from './account';
import { findContact, updateContact } from './contact-list';
import { messagesIn } from './conversation';
import {
  changeLiveRoom,
  type LiveRoom,
  liveRoom,
  NOBODY_THERE,
  withEntry,
  withoutEntry,
} from './live-rooms';
import { chatsPlan } from './plan';
import { personName } from './sender-name';
import type { SessionAccess } from './session-state';
import { isNameTaken } from './taken-names';
import type { Contact, MucAffiliation, MucMember } from './types';

const AFFILIATION_RANK: Record<MucAffiliation, number> = { owner: 3, admin: 2, member: 1 };

/** Names are stored beside much else, and whoever owns a room can write a book there. */
const MAX_NAME_LENGTH = 200;

interface MemberRow {
  jid: string;
  nick?: string;
  affiliation?: string;
}

export interface RoomActions {
  setMucJoined(room: BareJid, joined: boolean): void;
  setMucOccupant(room: BareJid, nick: string, present: boolean, realJid?: BareJid | null): void;
  setMucOccupantColor(room: BareJid, nick: string, colour: string): void;
  setMucMembers(room: BareJid, members: readonly MemberRow[]): void;
  setMucCallState(room: BareJid, nick: string, inCall: boolean, preparing: boolean): void;
  /** Forgets who is present and who is in the call. */
  resetMucLive(room: BareJid): void;
  /** Everybody who may read the room besides the own account, present or not. */
  getMucMemberBareJids(room: BareJid): BareJid[];
  /** Who stands behind a nick, where the room tells it. */
  resolveMucOccupantJid(room: BareJid, nick: string): BareJid | null;
  /** The name that the room has in all clients; a subject names only rooms without one. */
  setRoomName(room: BareJid, name: string): void;
  setRoomSubject(room: BareJid, subject: string): void;
}

export function roomActions({ get, change }: SessionAccess): RoomActions {
  let retry: ReturnType<typeof setTimeout> | undefined;

  function update(room: string, fields: (contact: Contact) => Partial<Contact>): void {
    change({ contacts: updateContact(get().contacts, room, fields) });
  }

  /** Others could pretend to be any number of rooms. */
  function updateLive(room: BareJid, fields: (live: LiveRoom) => Partial<LiveRoom>): void {
    if (findContact(get().contacts, room)) changeLiveRoom(room, fields);
  }

  /** Messages of a sender whose address was unknown may open now. One try serves a whole room. */
  function retryHeldMessages(): void {
    if (retry) return;
    retry = setTimeout(() => {
      retry = undefined;
      void runSteps(chatsPlan.occupantsNamed);
    });
  }

  /**
   * What a room is called on the list. Whoever makes one can call it like another chat, so the second
   * of a name says first whose it is.
   */
  function titleOf(room: Contact, name: string): string {
    const { contacts, jid: account } = get();
    if (!isNameTaken(name, room.jid, get())) return name;
    // Whoever made it can make others its owners: the user, somebody whose name is trusted, or somebody
    // who doesn't even know of it.
    const [owner, ...others] = (room.mucMembers ?? []).filter(
      ({ jid, affiliation }) => affiliation === 'owner' && jid !== account,
    );
    // After a restart the members come later, and some rooms never tell whose they are.
    if (!owner || others.length > 0 || !wasIn(room.jid, owner.jid)) {
      const isKnown = room.name === name && name !== jidLocal(room.jid);
      return isKnown || room.name.endsWith(` · ${name}`) ? room.name : `Группа · ${name}`;
    }
    return `${personName(jidLocal(owner.jid), owner.jid, contacts)} · ${name}`;
  }

  function wasIn(room: BareJid, person: BareJid): boolean {
    return (
      [...liveRoom(room).occupants.values()].includes(person) ||
      messagesIn(get(), room).some((message) => message.authenticatedSender === person)
    );
  }

  return {
    setMucJoined(room, joined) {
      update(room, withRoomKind({}));
      updateLive(room, () => ({ isJoined: joined }));
    },

    setMucOccupant(room, nick, present, realJid) {
      if (!nick) return;
      const { contacts } = get();
      if (findContact(contacts, room)) update(room, withRoomKind({}));
      else change({ contacts: [...contacts, newRoom(room)] });
      updateLive(room, ({ occupants }) => ({
        occupants: present
          ? withEntry(occupants, nick, realJid || (occupants.get(nick) ?? null))
          : withoutEntry(occupants, nick),
      }));
      if (present && realJid) retryHeldMessages();
    },

    setMucOccupantColor(room, nick, colour) {
      if (!nick) return;
      updateLive(room, ({ colors }) => ({
        colors: colour ? withEntry(colors, nick, colour) : withoutEntry(colors, nick),
      }));
    },

    setMucMembers(room, members) {
      const next = readMembers(members);
      update(room, (contact) =>
        withRoomKind({
          mucMembers: isSameMembers(contact.mucMembers, next) ? contact.mucMembers : next,
        })(contact),
      );
      retryHeldMessages();
    },

    setMucCallState(room, nick, inCall, preparing) {
      if (!nick) return;
      updateLive(room, ({ callers }) => ({
        callers: inCall
          ? withEntry(callers, nick, preparing ? 'preparing' : 'joined')
          : withoutEntry(callers, nick),
      }));
    },

    resetMucLive(room) {
      updateLive(room, () => NOBODY_THERE);
    },

    getMucMemberBareJids(room) {
      const present = [...liveRoom(room).occupants.values()].filter((jid) => jid !== null);
      const members = findContact(get().contacts, room)?.mucMembers ?? [];
      const people = new Set([...present, ...members.map(({ jid }) => jid)]);
      people.delete(currentAccount().jid);
      return [...people];
    },

    resolveMucOccupantJid(room, nick) {
      // Its lists of members name nicks too, but whoever owns a room writes them there for others.
      return liveRoom(room).occupants.get(nick) ?? null;
    },

    setRoomName(room, name) {
      // A server gives the address for the name of a room that has none.
      const given = cutText(givenName(name), MAX_NAME_LENGTH);
      const mucName = given === jidLocal(room) ? '' : given;
      update(room, (contact) => {
        // The address can be a relative's name as well.
        const isNew = mucName || contact.name === jidLocal(room);
        const title = isNew ? titleOf(contact, mucName || contact.name) : contact.name;
        return withRoomKind({ mucName, name: title })(contact);
      });
    },

    setRoomSubject(room, text) {
      const subject = cutText(givenName(text), MAX_NAME_LENGTH);
      update(room, (contact) => {
        const name = contact.mucName || subject;
        return withRoomKind({ subject, name: name ? titleOf(contact, name) : contact.name })(
          contact,
        );
      });
    },
  };
}

/** A room's entry may have come from a message, before anything told that it is a room. */
function withRoomKind(fields: Partial<Contact>): (contact: Contact) => Partial<Contact> {
  return (contact) => ({ ...fields, kind: contact.kind ?? 'group' });
}

function newRoom(room: BareJid): Contact {
  return { jid: room, name: jidLocal(room) || room, kind: 'group' };
}

/**
 * One row per person, with the highest affiliation, in the order of names. Who was banned or removed
 * is no member: room messages are encrypted for everybody on this list.
 */
function readMembers(rows: readonly MemberRow[]): MucMember[] {
  const members = new Map<string, MucMember>();
  for (const row of rows) {
    const jid = bareJid(row.jid);
    const affiliation = row.affiliation || 'member';
    const known = members.get(jid);
    if (!jid || !isAffiliation(affiliation)) continue;
    if (known && AFFILIATION_RANK[known.affiliation] >= AFFILIATION_RANK[affiliation]) continue;
    const nick = row.nick?.trim();
    members.set(jid, nick ? { jid, nick, affiliation } : { jid, affiliation });
  }
  return [...members.values()].sort((a, b) => compareNames(a.nick || a.jid, b.nick || b.jid));
}

function isAffiliation(text: string): text is MucAffiliation {
  return Object.hasOwn(AFFILIATION_RANK, text);
}

function isSameMembers(known: MucMember[] | undefined, next: MucMember[]): boolean {
  return (
    known?.length === next.length &&
    next.every((member, index) => {
      const other = known[index];
      return (
        other?.jid === member.jid &&
        other.nick === member.nick &&
        other.affiliation === member.affiliation
      );
    })
  );
}
