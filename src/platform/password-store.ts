import { hasPhonePlugin } from '../bridge/mobile';
import { appLog } from './log';

/**
 * Passwords on a phone lie under a key that its own hardware keeps. Without a host, no other page
 * has such a place, so there nothing is kept, and nothing found.
 */
export async function readPassword(account: string): Promise<string | undefined> {
  const password = await withStore((store) => store.getItem(account));
  return password ?? undefined;
}

/** Keeps a password, or forgets it with null. */
export async function keepPassword(account: string, password: string | null): Promise<void> {
  await withStore(async (store) => {
    if (password) await store.setItem(account, password);
    else await store.removeItem(account);
  });
}

async function withStore<Result>(use: (store: Store) => Promise<Result>): Promise<Result | null> {
  if (!hasPhonePlugin('SecureStorage')) return null;
  try {
    const { SecureStorage } = await import('@aparajita/capacitor-secure-storage');
    return await use(SecureStorage);
  } catch (error) {
    appLog.warn('settings', 'the phone’s store for passwords failed', error);
    return null;
  }
}

type Store = typeof import('@aparajita/capacitor-secure-storage').SecureStorage;
