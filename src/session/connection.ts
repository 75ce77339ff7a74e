import { useSession } from '../chats/store';
import { jidLocal } from '../common/jid';
import { DEFAULT_CHAT_DOMAIN } from '../platform/build';
import { errorText, Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { loadProfile, saveAccount } from '../platform/profile';
import { useSettings } from '../platform/settings';
import { leaveAccount, makeRoomFor } from './account';
import { accountJid, storedServerAddress } from './address';
import { conditionOf, connectionFailure, isAuthFailure } from './auth-failure';
import { createXmppClient, type XmppClient } from './client';
import { closeCurrentClient, dropCurrentClient } from './current-client';
import { replaceDeadLine } from './dead-line';
import { nextConnection, type SessionGuard, sessionGuard } from './guard';
import { pingNow } from './keep-alive';
import { answerRequests, goOnline } from './online';
import {
  clearReconnectTimer,
  getLastLogin,
  hurryReconnect,
  isIntentionalStop,
  type LastLogin,
  scheduleReconnect,
  setIntentionalStop,
  setLastLogin,
} from './reconnect';
import { forgetXmppResource, xmppResourceName } from './resource';
import { routeStanza } from './router';
import { getXmpp, setDomain, setXmpp } from './runtime';

export interface LoginRequest {
  /** A bare name or a whole address. */
  user: string;
  password: string;
  domain?: string;
  /** Where the server is; else the settings say it. */
  service?: string;
  /** Whether this login has worked before; one that was just typed hasn't. */
  verified?: boolean;
  /** One to the server that is open already. */
  line?: WebSocket;
}

/** Somebody may be waiting for an answer to a call. */
const WOKEN_LINE_LIMIT_MS = 2_000;

let connectsInFlight = 0;
let kickPending = false;
let heardAt = 0;
let networks = 0;

/**
 * Logs in and stays connected from then on. Resolves when the session has started, or when a newer
 * connect or a stop has overtaken this one. A later connect always wins.
 */
export async function connectXmpp(login: LoginRequest): Promise<void> {
  connectsInFlight += 1;
  try {
    await connect(login);
  } finally {
    connectsInFlight -= 1;
    if (kickPending && connectsInFlight === 0) kickReconnect('after connect');
  }
}

/** Ends the session; the login is kept, but nothing reconnects. */
export async function disconnectXmpp(): Promise<void> {
  appLog.info('xmpp', 'disconnectXmpp');
  setIntentionalStop(true);
  nextConnection();
  await leaveAccount();
}

/** Before the application ends: the others see at once that this device has left. */
export async function closeBeforeQuit(): Promise<void> {
  setIntentionalStop(true);
  nextConnection();
  await closeCurrentClient();
}

/** There is reason to believe that the server can be reached again: try soon. */
export function kickReconnect(reason = 'kick'): void {
  if (isIntentionalStop() || !getLastLogin()) {
    kickPending = false;
  } else if (connectsInFlight > 0) {
    kickPending = true;
    appLog.info('xmpp', `${reason} – вход уже идёт, повтор после него`);
  } else if (useSession.getState().conn === 'online') {
    kickPending = false;
    void doubtLine();
  } else {
    kickPending = false;
    appLog.info('xmpp', `${reason} - kick reconnect`);
    hurryReconnect(connectXmpp);
  }
}

/** The network may be another one by now. A line that has died with the old one is replaced at once. */
export async function doubtLine(): Promise<void> {
  const client = getXmpp();
  const login = getLastLogin();
  const guard = sessionGuard();
  if (!client || !login?.service || useSession.getState().conn !== 'online') return;
  const askedAt = performance.now();
  const network = networks;
  const line = await replaceDeadLine(login.service);
  // On a slow line much may stand before the answer.
  const isAlive = Math.max(heardAt, client.lastTakenAt()) > askedAt;
  // The network that the new line was opened in may be gone, too. The next one has asked by itself.
  const isLeft = network !== networks;
  if (!line || isAlive || isLeft || !guard.current() || isIntentionalStop()) {
    line?.close();
    return;
  }
  appLog.warn('xmpp', 'the line has died, and a new one takes its place');
  dropCurrentClient();
  // What fails is tried again by itself.
  await connectXmpp({ ...login, line }).catch(() => {});
}

/**
 * A push has woken the device, or somebody calls one that is awake, as anybody can at any time. So a line
 * that answers stays, and one that has died in a sleep is given up soon.
 */
export function wakeFromPush(): void {
  if (isIntentionalStop() || !getLastLogin() || connectsInFlight > 0) return;
  if (useSession.getState().conn === 'online') void pingNow(WOKEN_LINE_LIMIT_MS);
  else kickReconnect('push');
}

/** The Android shell calls this from outside the page's scripts. */
export function installPushWake(): void {
  Object.assign(window, { __orvantaPushWake: wakeFromPush });
}

async function connect(request: LoginRequest): Promise<void> {
  const { user, password, verified = true, line, ...login } = request;
  const domain = login.domain || DEFAULT_CHAT_DOMAIN;
  const jid = accountJid(user, domain);
  const service = login.service ?? storedServerAddress(domain, useSettings.getState());
  // All at once: a reconnect of the login before must not fire while this one waits.
  setIntentionalStop(false);
  clearReconnectTimer();
  const attempt = { user, password, domain, service, verified };
  setLastLogin(attempt);
  nextConnection();
  const vacated = makeRoomFor(jid);
  const guard = sessionGuard();
  await vacated;
  if (!guard.current()) return line?.close();

  const username = jidLocal(jid);
  const passwordLength = password.length;
  appLog.info('xmpp', 'connectXmpp start', { username, domain, service, passwordLength });
  await closeCurrentClient();
  if (!guard.current()) {
    appLog.info('xmpp', 'connect cancelled while the previous socket was closing');
    return line?.close();
  }

  useSession.getState().setConnecting(verified ? jid : undefined);
  setDomain(domain);
  const resource = xmppResourceName();
  const client = createXmppClient({ service, domain, username, password, resource, line });
  setXmpp(client);
  listen(client, guard);
  // The same listener again is no second one.
  window.addEventListener('online', onNetworkBack);
  try {
    appLog.info('xmpp', 'xmpp.start() …');
    await client.start();
  } catch (error) {
    if (guard.current()) return onStartFailure(error, attempt);
    appLog.info('xmpp', 'start failed on a stale or stopped session');
  }
  if (!guard.current()) await client.stop();
}

function listen(client: XmppClient, guard: SessionGuard): void {
  const isStale = (event: string) => {
    if (guard.current()) return false;
    appLog.warn('xmpp', 'событие от старого подключения – пропускаем', { event });
    return true;
  };
  answerRequests(client, guard);
  client.on('online', (jid) => {
    if (!isStale('online')) void goOnline({ jid, client, guard });
  });
  client.on('stanza', (stanza) => {
    heardAt = performance.now();
    if (!isStale('stanza')) routeStanza(stanza);
  });
  client.on('error', (error) => {
    if (isStale('error')) return;
    appLog.warn('xmpp', 'client error event', error);
    useSession.getState().noteStreamError(errorText(connectionFailure(error)));
    forgetTakenResource(error);
  });
  client.on('offline', () => {
    if (guard.current()) onLineLost();
  });
}

function onLineLost(): void {
  appLog.error('xmpp', 'OFFLINE_EVENT', { conn: useSession.getState().conn });
  nextConnection();
  void closeCurrentClient();
  useSession.getState().setReconnecting();
  scheduleReconnect(connectXmpp);
}

async function onStartFailure(error: unknown, login: LastLogin): Promise<never> {
  appLog.warn('xmpp', 'xmpp.start() failed', error);
  void closeCurrentClient();
  forgetTakenResource(error);
  const { setError, setReconnecting } = useSession.getState();
  const failure = explain(connectionFailure(error), login);
  if (!isAuthFailure(error)) {
    setError(errorText(failure));
    setReconnecting();
    scheduleReconnect(connectXmpp);
    throw failure;
  }
  appLog.warn('xmpp', 'сервер не принял логин или пароль');
  setIntentionalStop(true);
  const leaving = leaveAccount();
  const guard = sessionGuard();
  await leaving;
  if (guard.current()) {
    setError(errorText(failure));
    await forgetRefusedAccount(login, guard);
  }
  throw failure;
}

/**
 * A page can't learn why a server is out of reach, but a browser tells whoever opens its address. That
 * helps who logs in for the first time: they may have mistyped it, or be setting the server up.
 */
function explain(failure: unknown, { service = '', verified }: LastLogin): unknown {
  const isSilent = failure instanceof Failure && failure.code === 'no_line' && navigator.onLine;
  if (!isSilent || verified) return failure;
  return new Failure('address_silent', service.replace(/^ws/, 'http'));
}

/** The remembered account stays when it was another one, or when only this password was mistyped. */
async function forgetRefusedAccount(refused: LastLogin, guard: SessionGuard): Promise<void> {
  try {
    const { account } = await loadProfile();
    const isRefused =
      account?.password === refused.password &&
      accountJid(account.user, account.domain || DEFAULT_CHAT_DOMAIN) ===
        accountJid(refused.user, refused.domain);
    if (isRefused && guard.current()) await saveAccount(null);
  } catch (error) {
    appLog.warn('settings', 'refused account not forgotten', error);
  }
}

/** Another session goes by this device's name, so the next connect takes a new one. */
function forgetTakenResource(error: unknown): void {
  if (conditionOf(error) === 'conflict') forgetXmppResource();
}

function onNetworkBack(): void {
  networks += 1;
  kickReconnect('navigator online');
}
