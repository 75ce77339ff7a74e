import { type BareJid, bareJid, jidLocal, jidResource } from '../common/jid';
import { ownValue, withoutKey } from '../common/record';
import { compareNames, cutText } from '../common/text';
import { runSteps } from '../platform/steps';
import { currentAccount } from './account';
import { findContact, updateContact } from './contact-list';
import { chatsPlan } from './plan';
import type { SessionAccess } from './session-state';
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

  /** Messages of a sender whose address was unknown may open now. One try serves a whole room. */
  function retryHeldMessages(): void {
    if (retry) return;
    retry = setTimeout(() => {
      retry = undefined;
      void runSteps(chatsPlan.occupantsNamed);
    });
  }

  return {
    setMucJoined: (room, joined) => update(room, withRoomKind({ mucJoined: joined })),

    setMucOccupant(room, nick, present, realJid) {
      if (!nick) return;
      const jid = realJid || undefined;
      const { contacts } = get();
      const known = findContact(contacts, room) ? contacts : [...contacts, newRoom(room)];
      change({
        contacts: updateContact(known, room, (contact) =>
          present ? withOccupant(contact, nick, jid) : withoutOccupant(contact, nick),
        ),
      });
      if (present && jid) retryHeldMessages();
    },

    setMucOccupantColor(room, nick, colour) {
      if (!nick) return;
      update(room, ({ mucOccupantColors = {} }) => ({
        mucOccupantColors: colour
          ? withEntry(mucOccupantColors, nick, colour)
          : withoutKey(mucOccupantColors, nick),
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
      update(room, ({ callNicks, callPreparingNicks }) => ({
        callNicks: withMember(callNicks, nick, inCall),
        callPreparingNicks: withMember(callPreparingNicks, nick, inCall && preparing),
      }));
    },

    resetMucLive(room) {
      update(room, () => ({
        mucOccupants: [],
        mucOccupantJids: {},
        callNicks: [],
        callPreparingNicks: [],
      }));
    },

    getMucMemberBareJids(room) {
      const { mucOccupantJids = {}, mucMembers = [] } = findContact(get().contacts, room) ?? {};
      const people = [...Object.values(mucOccupantJids), ...mucMembers.map(({ jid }) => jid)];
      const own = currentAccount().jid;
      return [...new Set(people.map(bareJid))].filter((jid) => jid !== '' && jid !== own);
    },

    resolveMucOccupantJid(room, nick) {
      if (!nick) return null;
      const contact = findContact(get().contacts, room);
      const present = ownValue(contact?.mucOccupantJids, nick);
      if (present) return bareJid(present);
      return contact?.mucMembers?.find((member) => member.nick === nick)?.jid ?? null;
    },

    setRoomName(room, name) {
      // A server gives the address for the name of a room that has none.
      const given = cutText(name.trim(), MAX_NAME_LENGTH);
      const mucName = given === jidLocal(room) ? '' : given;
      update(room, (contact) => withRoomKind({ mucName, name: mucName || contact.name })(contact));
    },

    setRoomSubject(room, text) {
      const subject = cutText(text, MAX_NAME_LENGTH);
      update(room, (contact) =>
        withRoomKind({ subject, name: contact.mucName || subject || contact.name })(contact),
      );
    },
  };
}

/** A room's entry may have come from a message, before anything told that it is a room. */
function withRoomKind(fields: Partial<Contact>): (contact: Contact) => Partial<Contact> {
  return (contact) => ({ ...fields, kind: contact.kind ?? 'group' });
}

function newRoom(room: BareJid): Contact {
  return {
    jid: room,
    name: jidLocal(room) || room,
    kind: 'group',
    mucOccupants: [],
    mucOccupantJids: {},
  };
}

function withOccupant(contact: Contact, nick: string, realJid?: string): Partial<Contact> {
  const { mucOccupantJids = {} } = contact;
  return withRoomKind({
    mucOccupants: withMember(contact.mucOccupants, nick, true),
    mucOccupantJids: realJid ? withEntry(mucOccupantJids, nick, realJid) : mucOccupantJids,
    resources: withMember(contact.resources, `${contact.jid}/${nick}`, true),
  })(contact);
}

function withoutOccupant(contact: Contact, nick: string): Partial<Contact> {
  const { resources = [] } = contact;
  const others = resources.filter((resource) => jidResource(resource) !== nick);
  return withRoomKind({
    mucOccupants: withMember(contact.mucOccupants, nick, false),
    mucOccupantJids: withoutKey(contact.mucOccupantJids ?? {}, nick),
    resources: others.length < resources.length ? others : contact.resources,
  })(contact);
}

/** The list with or without the member; the list itself when that is so already. */
function withMember(list: string[] | undefined, member: string, isIn: boolean) {
  const others = list?.filter((other) => other !== member) ?? [];
  if (!isIn) return others.length === (list?.length ?? 0) ? list : others;
  return others.length + 1 === list?.length ? list : [...others, member];
}

function withEntry(record: Record<string, string>, key: string, value: string) {
  return ownValue(record, key) === value ? record : { ...record, [key]: value };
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
