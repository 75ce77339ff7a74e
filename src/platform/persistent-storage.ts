import { appLog } from './log';

/** Asks the browser never to clear the page's storage by itself: the keys of this device lie there. */
export async function askPersistentStorage(): Promise<boolean> {
  try {
    const { storage } = navigator;
    // A page without a secure origin has no such storage.
    if (!storage?.persist) return false;
    if (await storage.persisted()) return true;
    const isPersistent = await storage.persist();
    appLog.info('app', 'устойчивое хранилище', { isPersistent });
    return isPersistent;
  } catch {
    return false;
  }
}
