import { randomBase36 } from '../chats/stanza';
import { jidResource } from '../common/jid';
import { detectPlatform } from '../platform/detect';

const XMPP_RESOURCE_KEY = 'ruredazidar-xmpp-resource';
const TAIL_LENGTH = 6;
const PREFIX = 'ruredazidar.';

/** The name of this device in the account's sessions. It stays the same from start to start. */
export function xmppResourceName(): string {
  const prefix = detectPlatform() === 'web' ? `${PREFIX}web.` : PREFIX;
  const stored = withStorage((storage) => storage.getItem(XMPP_RESOURCE_KEY));
  if (stored && /^[a-z0-9]{6}$/.test(stored)) return prefix + stored;
  const tail = randomBase36(TAIL_LENGTH);
  withStorage((storage) => storage.setItem(XMPP_RESOURCE_KEY, tail));
  return prefix + tail;
}

/** Whether a client of ours is there. Those of other makers show people whatever is sealed as a text. */
export function isOwnClientResource(jid: string): boolean {
  return jidResource(jid).toLowerCase().startsWith(PREFIX);
}

/** Another session took the name; the next connection gets a new one. */
export function forgetXmppResource(): void {
  withStorage((storage) => storage.removeItem(XMPP_RESOURCE_KEY));
}

/** Two browser tabs are two devices, so each keeps its own name. Unusable storage keeps none. */
function withStorage<Result>(use: (storage: Storage) => Result): Result | null {
  try {
    return use(detectPlatform() === 'web' ? sessionStorage : localStorage);
  } catch {
    return null;
  }
}
