import { useSession } from '../../chats/store';
import type { SavedAccount } from '../../common/bridge';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import {
  loadProfile,
  shouldAutoLogin,
  shouldSkipAutoLogin,
  tryConsumeAutoLogin,
} from '../../platform/profile';
import { useSettings } from '../../platform/settings';
import { connectXmpp } from '../connection';
import { isAuthErrorText } from '../status/view';
import type { LoginFields } from './manual-login';

export interface RestoredLogin {
  /** Where the profile lies, for whoever asks. */
  path: string;
  fields: Partial<LoginFields>;
  /** The account that may log in without anybody touching the form. */
  autoLogin: (SavedAccount & { password: string }) | null;
}

/** Takes the stored settings into use and reads the remembered account; null once `isOpen` says no. */
export async function restoreLogin(isOpen: () => boolean): Promise<RestoredLogin | null> {
  const { path = '', settings, account } = await loadProfile();
  if (!isOpen()) return null;
  if (Object.keys(settings).length > 0) useSettings.getState().applyFromDisk(settings);
  const { applyInstallerPrefs } = await import('../../platform/installer-prefs');
  await applyInstallerPrefs();
  if (!isOpen()) return null;

  // Each login stores its domain here too, so another one was entered in the settings later.
  const nextDomain = useSettings.getState().xmppDomain || account?.domain || DEFAULT_CHAT_DOMAIN;
  if (!account) return { path, fields: { domain: nextDomain }, autoLogin: null };
  const { user = '', password = '' } = account;
  const domain = account.domain || nextDomain;
  appLog.info('app', 'login form restored from profile', {
    user,
    domain,
    autoLogin: account.autoLogin,
    hasPassword: password !== '',
  });
  const autoLogin = mayLogInAlone(account) ? { ...account, domain, password } : null;
  // The password is for the account's own server.
  const known = domain === nextDomain && password ? { password } : {};
  return { path, fields: { user, domain: nextDomain, ...known }, autoLogin };
}

export async function logInAlone({ user, password, domain }: LoginFields): Promise<void> {
  tryConsumeAutoLogin();
  appLog.info('app', 'autoLogin starting');
  try {
    await connectXmpp({ user, password, domain, verified: true });
  } catch (error) {
    useSession.getState().setError(errorText(error));
  }
}

function mayLogInAlone({ password = '', autoLogin: enabled }: SavedAccount): boolean {
  const skip = shouldSkipAutoLogin();
  // A refused login brings the form back, and must not be sent again and again from there.
  const alreadyTried = isAuthErrorText(useSession.getState().error);
  if (shouldAutoLogin({ password, skip, alreadyTried, enabled })) return true;
  if (skip) appLog.info('app', 'autoLogin skipped (user logged out)');
  else if (!password) appLog.warn('app', 'autoLogin skipped (no password in profile)');
  return false;
}
