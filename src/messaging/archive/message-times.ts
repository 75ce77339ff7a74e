import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';

/** Many servers stamp messages with whole seconds. */
const STAMP_MS = 1000;
/** Many messages may carry one stamp. */
const SAME_STAMP_MS = 60_000;

/**
 * The time of a message that comes to the end of a chat: now, or when it was kept, its place among
 * the others. Lists are ordered by time, and several messages may come in one millisecond or carry
 * one stamp, so each gets a time of its own.
 */
export function timeAtEnd(peer: BareJid, keptSince?: number): number {
  const list = useSession.getState().messagesWith(peer);
  const last = list.at(-1)?.ts ?? 0;
  if (keptSince === undefined) return Math.max(last + 1, serverNow());
  if (last - keptSince < SAME_STAMP_MS) return timeAfter(last, keptSince);
  // Newer ones are there already, and so may be others with its stamp.
  const before = list.findLast(({ ts }) => ts < keptSince + STAMP_MS)?.ts ?? 0;
  return timeAfter(before, keptSince);
}

/** The time itself, or the next one after `other` when it is a little earlier than that. */
export function timeAfter(other: number, ts: number): number {
  return other >= ts && other - ts < SAME_STAMP_MS ? other + 1 : ts;
}

/** The latest time that the stamp allows, but before `other` when it is a little later than that. */
export function timeBefore(other: number, stamp: number): number {
  const latest = stamp % 1000 === 0 ? stamp + 999 : stamp;
  return latest >= other && latest - other < SAME_STAMP_MS ? other - 1 : latest;
}
