import { perAccount } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { type RoomInvite, readRoomInvite } from './invite';

/** Who is asked in again at once must not be taken for somebody of before. */
const CLOCK_DIFFERENCE_MS = 10_000;
const GOOD_FOR_MS = 30 * 24 * 3_600_000;
/** Anybody may invite, so neither one person nor all together can fill the storage. */
const KEPT_MAX = 50;
const KEPT_OF_ONE_MAX = 8;

interface KeptInvite {
  invite: RoomInvite;
  /** It was found while the user read a chat's past. */
  isPast: boolean;
}

/** The invitations whose cabins aren't on the list yet, also those of earlier runs. */
export const keptInvites = perAccount(({ jid: account, record }) => {
  const stored = record('orvanta.cabin.invitations.v1:', readInvites);
  const all = () => stored.read().filter(isGood);
  const store = (kept: readonly KeptInvite[]) =>
    stored.write(kept.length > 0 ? kept.slice(-KEPT_MAX) : null);
  /** Up to when invitations into a cabin are known; for those that the account sends, by person. */
  const knownUntil = (room: BareJid, person?: BareJid) =>
    record('orvanta.room.invite:', readTime, person ? bareJid(`${room}:${person}`) : room);
  const isOwn = ({ sender }: RoomInvite) => sender === account;
  const markOf = (invite: RoomInvite) =>
    knownUntil(invite.room, isOwn(invite) ? invite.recipient : undefined);

  return {
    all,

    keep(invite: RoomInvite, isPast: boolean): void {
      const others = all().filter((kept) => kept.invite.nonce !== invite.nonce);
      const isOfSame = (kept: KeptInvite) => kept.invite.sender === invite.sender;
      const max = isOwn(invite) ? KEPT_MAX : KEPT_OF_ONE_MAX;
      const ofSame = others.filter(isOfSame).slice(1 - max);
      store([...others.filter((kept) => !isOfSame(kept)), ...ofSame, { invite, isPast }]);
    },

    drop({ nonce }: RoomInvite): void {
      store(all().filter((kept) => kept.invite.nonce !== nonce));
    },

    /** The archive repeats invitations, also into cabins that the user has left since. */
    isNew: (invite: RoomInvite): boolean =>
      [markOf(invite), knownUntil(invite.room)].every((mark) => mark.read() < invite.issuedAt),

    noteTaken: (invite: RoomInvite) => markOf(invite).write(invite.issuedAt),

    /** What was sent before no longer counts: for the cabin, or for one person in it. */
    outdate(room: BareJid, person?: BareJid): void {
      const mark = knownUntil(room, person);
      mark.write(Math.max(mark.read(), serverNow() - CLOCK_DIFFERENCE_MS));
    },
  };
});

function isGood({ invite }: KeptInvite): boolean {
  return serverNow() - invite.issuedAt < GOOD_FOR_MS;
}

function readInvites(stored: unknown): readonly KeptInvite[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(isRecord).flatMap(({ invite, isPast }) => {
    const read = readRoomInvite(invite);
    return read ? [{ invite: read, isPast: isPast === true }] : [];
  });
}

function readTime(stored: unknown): number {
  return typeof stored === 'number' ? stored : 0;
}
