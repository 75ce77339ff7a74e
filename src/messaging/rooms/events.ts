import type { BareJid } from '../../common/jid';
import { appLog } from '../../platform/log';

/** Why somebody may not enter: the password is missing or wrong, or they are no member. */
export type Denial = 'pin' | 'members';

export const [onMucCreated, tellMucCreated] = roomEvent<[room: BareJid]>();
export const [onMucDenied, tellMucDenied] = roomEvent<[room: BareJid, why: Denial]>();
export const [onMucDestroyed, tellMucDestroyed] = roomEvent<[room: BareJid]>();
/** `removed`: by somebody else. */
export const [onMucSelfGone, tellMucSelfGone] = roomEvent<[room: BareJid, removed: boolean]>();

/** A function that registers a listener and gives the end of that, and one that tells all. */
function roomEvent<Details extends unknown[]>() {
  type Listener = (...details: Details) => void;
  const listeners = new Set<Listener>();
  return [
    (listener: Listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    (...details: Details) => {
      for (const listener of [...listeners]) {
        try {
          listener(...details);
        } catch (error) {
          appLog.error('room', 'room listener crashed', error);
        }
      }
    },
  ] as const;
}
