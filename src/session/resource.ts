import { randomBase36 } from '../chats/stanza';
import { detectPlatform } from '../platform/detect';

const XMPP_RESOURCE_KEY = 'ruredazidar-xmpp-resource';
const TAIL_LENGTH = 6;

/** The name of this device in the account's sessions. It stays the same from start to start. */
export function xmppResourceName(): string {
  const prefix = detectPlatform() === 'web' ? 'ruredazidar.web.' : 'ruredazidar.';
  const stored = withStorage((storage) => storage.getItem(XMPP_RESOURCE_KEY));
  if (stored && /^[a-z0-9]{6}$/.test(stored)) return prefix + stored;
  const tail = randomBase36(TAIL_LENGTH);
  withStorage((storage) => storage.setItem(XMPP_RESOURCE_KEY, tail));
  return prefix + tail;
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
