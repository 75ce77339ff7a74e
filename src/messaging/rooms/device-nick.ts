import { perAccount } from '../../chats/account';
import { makeDeviceNick } from '../../chats/device-nicks';
import { isInRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { ownNick, showInRoom } from './own-presence';
import { notInRoom } from './standing';

const CONFIRMATION_LIMIT_MS = 10_000;

/** By room: the name that all devices of the user share, and this one's own. */
const names = perAccount(() => new Map<BareJid, { shared: string; own: string }>());
const changes = createQueues();

/**
 * Gives this device a name of its own in a room, until it is given back. All devices of a person share
 * one, and a room brings requests to the first of them alone. Resolves with the name once it holds.
 */
export function takeDeviceNick(room: BareJid): Promise<string> {
  return changes.run(room, async () => {
    const shared = names().get(room)?.shared ?? ownNick(room);
    const own = makeDeviceNick(shared);
    names().set(room, { shared, own });
    await rename(room, own);
    return own;
  });
}

/** The devices of the user are one occupant again. */
export function giveBackDeviceNick(room: BareJid): Promise<void> {
  return changes.run(room, async () => {
    const { shared } = names().get(room) ?? {};
    names().delete(room);
    if (shared && isInRoom(room)) await rename(room, shared);
  });
}

/** With which name to enter: a new line doesn't change it. */
export function deviceNick(room: BareJid): string | undefined {
  return names().get(room)?.own;
}

async function rename(room: BareJid, nick: string): Promise<void> {
  const isNamed = () => ownNick(room) === nick;
  let stop = () => {};
  const named = new Promise<boolean>((resolve) => {
    const timer = setTimeout(() => resolve(false), CONFIRMATION_LIMIT_MS);
    const unsubscribe = useSession.subscribe(() => isNamed() && resolve(true));
    stop = () => {
      clearTimeout(timer);
      unsubscribe();
    };
  });
  try {
    await showInRoom(room, nick);
    if (!isNamed() && !(await named)) throw notInRoom('failed');
  } finally {
    stop();
  }
}
