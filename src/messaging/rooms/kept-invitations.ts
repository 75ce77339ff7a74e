import { perAccount } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';

/** The server's time is known about so well. */
const CLOCK_DIFFERENCE_MS = 30_000;
const GOOD_FOR_MS = 30 * 24 * 3_600_000;
/** Anybody may invite, so neither one person nor all together can fill the storage. */
const KEPT_MAX = 50;
const KEPT_OF_ONE_MAX = 8;

export interface Invitation {
  room: BareJid;
  /** Who invites. */
  from: BareJid;
  /** When, by the server's clock. */
  at: number;
  /** It is followed until it has led into the room. */
  isAgreed?: boolean;
}

/** The invitations that haven't led into their rooms yet, also those of earlier runs. */
export const keptInvitations = perAccount(({ record }) => {
  const stored = record('orvanta.room.invitations.v1:', readInvitations);
  /** The people whose invitations have been followed. */
  const hosts = record('orvanta.room.hosts.v1:', readPeople);
  const accepted = (room: BareJid) => record('orvanta.room.invite:', readTime, room);
  const all = () => stored.read().filter(isGood);
  const store = (kept: readonly Invitation[]) => stored.write(kept.length > 0 ? kept : null);

  return {
    all,

    keep(invitation: Invitation): void {
      if (!isGood(invitation)) return;
      const { room, from } = invitation;
      const others = all().filter((kept) => kept.room !== room || kept.from !== from);
      const ofOthers = others.filter((kept) => kept.from !== from);
      const ofThisOne = others.filter((kept) => kept.from === from).slice(1 - KEPT_OF_ONE_MAX);
      store([...ofOthers, ...ofThisOne, invitation].slice(-KEPT_MAX));
    },

    /** The archive repeats invitations, also to rooms that the user has left since. */
    isNew(room: BareJid, sentAt: number | undefined): boolean {
      return sentAt === undefined || sentAt > accepted(room).read() + CLOCK_DIFFERENCE_MS;
    },

    /** The first group of a person is welcome. Before the others the user is asked. */
    mayFollow: ({ from, isAgreed }: Invitation) => isAgreed || !hosts.read().includes(from),

    agree({ room, from }: Invitation): void {
      store(all().map((kept) => (kept.room === room ? { ...kept, isAgreed: true } : kept)));
      hosts.write([...new Set([...hosts.read(), from])]);
    },

    noteAccepted: (room: BareJid) => accepted(room).write(serverNow()),

    /** The account is in the room now, or will never be let in. */
    drop(room: BareJid): void {
      const kept = all();
      const others = kept.filter((invitation) => invitation.room !== room);
      if (others.length < kept.length) store(others);
    },
  };
});

function isGood({ at }: Invitation): boolean {
  return serverNow() - at < GOOD_FOR_MS;
}

function readInvitations(stored: unknown): readonly Invitation[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(isRecord).flatMap(({ room, from, at, isAgreed }) => {
    const isComplete =
      typeof room === 'string' && typeof from === 'string' && typeof at === 'number';
    if (!isComplete) return [];
    return { room: bareJid(room), from: bareJid(from), at, isAgreed: isAgreed === true };
  });
}

function readPeople(stored: unknown): readonly BareJid[] {
  return Array.isArray(stored) ? stored.map((jid) => bareJid(String(jid))) : [];
}

function readTime(stored: unknown): number {
  return typeof stored === 'number' ? stored : 0;
}
