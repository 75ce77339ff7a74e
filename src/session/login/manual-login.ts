import { useSession } from '../../chats/store';
import { STORAGE_TOPIC } from '../../kit/storage-notice';
import { showToast } from '../../kit/toast';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { clearSkipAutoLogin, saveAccount } from '../../platform/profile';
import { useSettings } from '../../platform/settings';
import { accountJid, storedServerAddress } from '../address';
import { connectXmpp } from '../connection';
import { isAuthErrorText } from '../status/view';

const NO_DOMAIN = 'Укажите свой XMPP-домен сервера. Общего публичного сервера нет.';

export interface LoginFields {
  user: string;
  password: string;
  domain: string;
}

let latestAttempt = 0;
let stopWaiting = () => {};

/** What the form does. Every failure is told through the session store. */
export async function logInManually(fields: LoginFields): Promise<void> {
  clearSkipAutoLogin();
  const login = { ...fields, user: fields.user.trim(), domain: fields.domain.trim() };
  if (!login.domain) {
    useSession.getState().setError(NO_DOMAIN);
    return;
  }
  const settings = useSettings.getState();
  const xmppWsUrl = storedServerAddress(login.domain, settings);
  settings.patch({ xmppDomain: login.domain, xmppWsUrl });

  latestAttempt += 1;
  const attempt = latestAttempt;
  rememberOnceOnline(login);
  try {
    await connectXmpp({ ...login, verified: false });
  } catch (error) {
    if (attempt === latestAttempt) useSession.getState().setError(errorText(error));
  }
}

/**
 * A login is worth remembering once the server has accepted it. That may be later than the answer
 * to the form: a server that could not be reached is tried again until it is there.
 */
function rememberOnceOnline(login: LoginFields): void {
  stopWaiting();
  const account = accountJid(login.user, login.domain);
  stopWaiting = useSession.subscribe(({ conn, jid, error }, previous) => {
    const isOnline = conn === 'online' && jid !== null;
    const isRefused = error !== previous.error && isAuthErrorText(error);
    if (isOnline || isRefused) stopWaiting();
    if (isOnline && jid === account) void remember(login);
  });
}

async function remember({ user, password, domain }: LoginFields): Promise<void> {
  try {
    await saveAccount({ user, domain, password, rememberPassword: true, autoLogin: true });
  } catch (error) {
    appLog.warn('app', 'login was not remembered', error);
    const notice = 'Вход выполнен, но запомнить его не получилось: в следующий раз войдите снова.';
    showToast(notice, { topic: STORAGE_TOPIC });
  }
}
