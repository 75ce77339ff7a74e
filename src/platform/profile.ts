import { getBridge } from '../bridge/bridge';
import type { SavedAccount, SettingsRecord } from '../common/bridge';
import { savedAccountJid } from '../common/jid';
import { isRecord } from '../common/record';
import { appLog } from './log';
import { keepPassword, readPassword } from './password-store';
import { syncRadarAccount } from './radar';
import { readStoredSettings } from './settings-storage';
import { readStoredJson, storedText, type TextStorage } from './stored-text';

const ACCOUNT_KEY = 'ruredazidar-account';
const CLIENT_STORAGE_LABEL = 'хранилище приложения на этом устройстве';

export {
  clearSkipAutoLogin,
  setSkipAutoLogin,
  shouldAutoLogin,
  shouldSkipAutoLogin,
  tryConsumeAutoLogin,
} from './auto-login';

export interface LoadedProfile {
  /** Where the profile lies; absent when it couldn't be read. */
  path?: string;
  settings: SettingsRecord;
  account: SavedAccount | null;
  /** Only from the desktop's profile file. */
  updatedAt?: string;
}

/** Two tabs may belong to two people, so each knows its own account before the browser's last one. */
const accountText: TextStorage = {
  read: (key) => inTab((tab) => tab.getItem(key)) ?? storedText.read(key),
  write(key, text) {
    inTab((tab) => (text === null ? tab.removeItem(key) : tab.setItem(key, text)));
    return storedText.write(key, text);
  },
};

/** The stored settings and the remembered account, from the host's file or from client storage. */
export async function loadProfile(): Promise<LoadedProfile> {
  const { profileLoad } = getBridge();
  if (profileLoad) {
    try {
      const profile = await profileLoad();
      appLog.info('settings', 'profile loaded from disk', {
        path: profile.path,
        hasAccount: profile.account !== null,
        user: profile.account?.user,
        keys: Object.keys(profile.settings),
      });
      return profile;
    } catch (error) {
      appLog.error('settings', 'profileLoad failed', error);
    }
  }
  const settings = readStoredSettings();
  const account = readStoredAccount();
  if (!settings || account === undefined) return { settings: {}, account: null };
  if (!account) return { path: CLIENT_STORAGE_LABEL, settings, account };
  const owner = savedAccountJid(account);
  void syncRadarAccount(owner);
  const password = account.rememberPassword ? await readPassword(owner) : undefined;
  return { path: CLIENT_STORAGE_LABEL, settings, account: { ...account, password } };
}

/** Remembers an account, or forgets it with null. */
export async function saveAccount(account: SavedAccount | null): Promise<void> {
  const { profileLoad, profileSaveAccount, profileClearAccount } = getBridge();
  if (!profileLoad) return storeAccount(account);
  if (!account) {
    await profileClearAccount?.();
    appLog.info('settings', 'account cleared on disk');
    return;
  }
  const { user, domain, password, rememberPassword, autoLogin } = account;
  await profileSaveAccount?.({ user, domain, password, rememberPassword, autoLogin });
  appLog.info('settings', 'account saved to Documents/RuredazIdar', {
    user,
    domain,
    rememberPassword,
    autoLogin,
  });
}

/** The profile's settings; {} where there is no host, null when they can't be read. */
export async function readProfileSettings(): Promise<SettingsRecord | null> {
  try {
    return (await getBridge().profileLoad?.())?.settings ?? {};
  } catch (error) {
    appLog.error('settings', 'profileLoad failed', error);
    return null;
  }
}

/** false when there is a profile and it didn't get the settings. */
export async function saveSettingsToDisk(settings: SettingsRecord): Promise<boolean> {
  const { profileLoad, profileSaveSettings } = getBridge();
  if (!profileLoad || !profileSaveSettings) return true;
  try {
    appLog.debug('settings', 'settings synced to disk', await profileSaveSettings(settings));
    return true;
  } catch (error) {
    appLog.warn('settings', 'settings disk sync failed', error);
    return false;
  }
}

export async function openProfileFolder(): Promise<void> {
  await getBridge().profileOpenFolder?.();
}

/** Without a host. The password never lies beside the names. */
async function storeAccount(account: SavedAccount | null): Promise<void> {
  if (account && !account.user) return;
  const before = readStoredAccount();
  const owner = account && savedAccountJid(account);
  if (owner) void syncRadarAccount(owner);
  const { user, domain, password, rememberPassword, autoLogin } = account ?? {};
  const text = account && JSON.stringify({ user, domain, rememberPassword, autoLogin });
  if (!accountText.write(ACCOUNT_KEY, text)) throw new Error('client storage refused the account');
  if (before && savedAccountJid(before) !== owner)
    await keepPassword(savedAccountJid(before), null);
  if (owner && !rememberPassword) await keepPassword(owner, null);
  else if (owner && password) await keepPassword(owner, password);
}

/** null when there is none, undefined when the entry is damaged. */
function readStoredAccount(): SavedAccount | null | undefined {
  if (accountText.read(ACCOUNT_KEY) === null) return null;
  const stored = readStoredJson(accountText, ACCOUNT_KEY);
  if (!isRecord(stored) || typeof stored.user !== 'string') return undefined;
  const { user, domain, rememberPassword, autoLogin } = stored;
  return {
    user,
    domain: typeof domain === 'string' ? domain : '',
    rememberPassword: rememberPassword === true,
    autoLogin: autoLogin !== false,
  };
}

function inTab<Result>(use: (storage: Storage) => Result): Result | null {
  try {
    return use(sessionStorage);
  } catch {
    return null;
  }
}
