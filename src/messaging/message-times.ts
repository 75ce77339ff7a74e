import { conversationKey } from '../session/conversation';
import { useSession } from '../session/store';

/** The clocks of this device and the server may be so far apart. */
const CLOCK_DIFFERENCE_MS = 10 * 60_000;
/** Many servers stamp messages with whole seconds, and many messages may carry one stamp. */
const SAME_STAMP_MS = 60_000;

/**
 * The time of a message that comes to the end of a chat: now, or when its stamp says it was sent.
 * Lists are ordered by time, and several messages may come in one millisecond or carry one stamp,
 * so each gets a time of its own.
 */
export function timeAtEnd(peer: string, stamp?: number): number {
  const { jid, messages } = useSession.getState();
  const last = jid ? messages[conversationKey(jid, peer)]?.at(-1)?.ts : undefined;
  if (last === undefined) return stamp ?? Date.now();
  return stamp === undefined
    ? timeAfter(last, Date.now(), CLOCK_DIFFERENCE_MS)
    : timeAfter(last, stamp);
}

/** The time itself, or the next one after `other` when it is a little earlier than that. */
export function timeAfter(other: number, ts: number, difference = SAME_STAMP_MS): number {
  return other >= ts && other - ts < difference ? other + 1 : ts;
}

/** The latest time that the stamp allows, but before `other` when it is a little later than that. */
export function timeBefore(other: number, stamp: number): number {
  const latest = stamp % 1000 === 0 ? stamp + 999 : stamp;
  return latest >= other && latest - other < SAME_STAMP_MS ? other - 1 : latest;
}
