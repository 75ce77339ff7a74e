import { serverNow } from '../chats/server-clock';
import type { BareJid } from '../common/jid';
import { newsBeginAt } from '../messaging/archive/sync-point';
import { noteCallEvent } from './call-event';

/** Whoever calls this often without an end hears no more of the oldest. */
const MOST = 50;

/**
 * Calls for which this device doesn't ring: it was off, asleep, its user was talking, or it can't call
 * at all. What became of them is said later, and whoever gave up was missed.
 */
export function createLateCalls() {
  const calls = new Map<string, { peerJid: BareJid; ts: number }>();
  return {
    add(id: string, peerJid: BareJid, ageMs = 0): void {
      // The caller says when it was.
      calls.set(id, { peerJid, ts: Math.max(serverNow() - ageMs, newsBeginAt()) });
      const [oldest = ''] = calls.keys();
      if (calls.size > MOST) calls.delete(oldest);
    },

    /** `sender` is the caller, or another device of the user that has taken the call. */
    settle(id: string, sender: BareJid, signal: string): void {
      const call = calls.get(id);
      if (!call || !['accept', 'reject', 'retract'].includes(signal)) return;
      if (signal === 'retract' && sender !== call.peerJid) return;
      calls.delete(id);
      if (signal === 'retract') noteCallEvent({ id, ...call }, 'missed', call.ts);
    },
  };
}
