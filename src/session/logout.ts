import { appLog } from '../platform/log';
import { loadProfile, saveAccount, setSkipAutoLogin } from '../platform/profile';
import { runSteps } from '../platform/steps';
import { disconnectXmpp } from './connection';
import { nextConnection, type SessionGuard, sessionGuard } from './guard';
import { sessionPlan } from './plan';
import { isIntentionalStop, setIntentionalStop, setLastLogin } from './reconnect';

/** Leaves the account: this device stays logged out until the user logs in again. */
export async function logoutXmpp(): Promise<void> {
  setSkipAutoLogin(true);
  setIntentionalStop(true);
  setLastLogin(null);
  // What is sealed can only leave while the login stands.
  await runSteps(sessionPlan.goodbye);
  // A login that comes meanwhile is the newer wish.
  if (!isIntentionalStop()) return;
  nextConnection();
  const guard = sessionGuard();
  await runSteps(sessionPlan.logout);
  await disableAutoLogin(guard);
  if (!guard.current()) return;
  await disconnectXmpp();
  appLog.info('xmpp', 'logout complete - stay on login form');
}

async function disableAutoLogin(guard: SessionGuard): Promise<void> {
  try {
    const { account } = await loadProfile();
    if (!account || !guard.current()) return;
    await saveAccount({ ...account, autoLogin: false });
    appLog.info('settings', 'logout: autoLogin disabled in profile');
  } catch (error) {
    appLog.warn('settings', 'logout profile update failed', error);
  }
}
