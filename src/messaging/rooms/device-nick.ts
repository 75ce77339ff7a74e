import { perAccount } from '../../chats/account';
import { makeDeviceNick } from '../../chats/device-nicks';
import { isInRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { createQueues } from '../../common/queues';
import { ownNick, showInRoom } from './own-presence';
import { notInRoom } from './standing';

const CONFIRMATION_LIMIT_MS = 10_000;

interface Names {
  /** What all devices of the user are called there. */
  shared: string;
  own: string;
  /** How many need the own name. */
  users: number;
}

const names = perAccount(() => new Map<BareJid, Names>());
const changes = createQueues();

/**
 * Gives this device a name of its own in a room, until everybody who has taken it gives it back. All
 * devices of a person share one, and a room brings requests to the first of them alone. Resolves with
 * the name once it holds.
 */
export function takeDeviceNick(room: BareJid): Promise<string> {
  return changes.run(room, async () => {
    const known = names().get(room);
    const shared = known?.shared ?? ownNick(room);
    const own = known?.own ?? makeDeviceNick(shared);
    names().set(room, { shared, own, users: (known?.users ?? 0) + 1 });
    if (ownNick(room) !== own) await rename(room, own);
    return own;
  });
}

/** The last one makes the devices of the user one occupant again. */
export function giveBackDeviceNick(room: BareJid): Promise<void> {
  return changes.run(room, async () => {
    const known = names().get(room);
    if (!known) return;
    const users = known.users - 1;
    if (users > 0) names().set(room, { ...known, users });
    else names().delete(room);
    if (!isInRoom(room)) return;
    // In either case the room hears what this device does there now.
    if (users > 0) await showInRoom(room);
    else await rename(room, known.shared);
  });
}

/** Takes it until `life` ends. */
export function holdDeviceNick(room: BareJid, life: AbortSignal): Promise<string> {
  life.throwIfAborted();
  life.addEventListener('abort', () => void giveBackDeviceNick(room).catch(() => {}));
  return takeDeviceNick(room);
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
