import { perAccount } from '../../chats/account';
import { mayHearOfUser } from '../../chats/unanswered';
import type { BareJid } from '../../common/jid';
import { isRecord } from '../../common/record';

const MAX_KEPT = 50;
/** So nobody drives out those of others. */
const MAX_OF_ONE = 8;

/** An invitation into a cabin that its sender hasn't sealed for this device. It stands in no chat. */
interface MissedInvite {
  id: string;
  peer: BareJid;
  ts: number;
  /** The sender has been asked for it, which helps once or never. */
  isAsked?: boolean;
}

const missed = perAccount(({ record }) => record('orvanta.missedInvites.v1:', readInvites));

/** The archive repeats it. */
export function noteMissedInvite(invite: MissedInvite): void {
  const known = missed().read();
  if (known.some(({ id }) => id === invite.id) || !mayHearOfUser(invite.peer)) return;
  const isOfSame = ({ peer }: MissedInvite) => peer === invite.peer;
  const others = known.filter((one) => !isOfSame(one));
  const same = [...known.filter(isOfSame), invite].slice(-MAX_OF_ONE);
  missed().write([...others, ...same].slice(-MAX_KEPT));
}

/** Those that the sender hasn't been asked for. */
export function missedInvites(peer: BareJid): readonly MissedInvite[] {
  return missed()
    .read()
    .filter((invite) => invite.peer === peer && !invite.isAsked);
}

export function noteInviteAsked(id: string): void {
  const known = missed().read();
  missed().write(known.map((invite) => (invite.id === id ? { ...invite, isAsked: true } : invite)));
}

function readInvites(stored: unknown): readonly MissedInvite[] {
  return Array.isArray(stored) ? stored.filter(isInvite) : [];
}

function isInvite(value: unknown): value is MissedInvite {
  return (
    isRecord(value) &&
    [value.id, value.peer].every((text) => typeof text === 'string') &&
    typeof value.ts === 'number'
  );
}
