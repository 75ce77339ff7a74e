import { isNativeAndroid, phonePlugin } from '../../bridge/mobile';
import { currentAccount, perAccount } from '../../chats/account';
import type { XmlElement } from '../../chats/stanza';
import { bareJid, jidDomain } from '../../common/jid';
import { isWeb } from '../../platform/detect';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { storedText } from '../../platform/stored-text';
import { getDomain, getLocalJid, getXmpp } from '../runtime';
import {
  askForPushSupport,
  gatewayJid,
  isGateway,
  isPushConfirmation,
  type PushAddress,
  pushNode,
  requestServerPush,
  sendPushRegistration,
} from './gateway';

/** There while somebody may be woken at this device's address. */
const SENT_KEY = 'ruredazidar-push-token-sent';
/** "1" once the gateway has left a browser's subscription unconfirmed: the next start renews it. */
export const STALE_KEY = 'ruredazidar-push-stale';
/** The build names none, and who has built it chose so. */
const NO_GATEWAY = 'в этой сборке нет шлюза уведомлений';
/** A line that may be dead doesn't hold up a logout. */
const GOODBYE_LIMIT_MS = 1_000;

interface PushResult {
  ok: boolean;
  error?: string;
}

export interface PushState {
  supported: boolean;
  token: string | null;
  node: string;
  serverSupports: boolean | null;
  gatewayJid: string;
  gatewayAck: boolean;
  error: string | null;
}

/** Each account that comes is registered anew, because the gateway wakes a device for one of them. */
const ofAccount = perAccount(() => ({
  isLeaving: false,
  address: null as PushAddress | null,
  isSent: false,
  serverSupports: null as boolean | null,
  gatewayAck: false,
  error: null as string | null,
}));

export function getPushState(): PushState {
  const { address, serverSupports, gatewayAck, error } = ofAccount();
  return {
    supported: isNativeAndroid() || isWeb(),
    token: address?.token ?? null,
    node: pushNode(),
    serverSupports,
    gatewayJid: gatewayJid(),
    gatewayAck,
    error,
  };
}

/** Hands this device's address to the gateway once more. */
export async function registerTokenWithGateway(): Promise<PushResult> {
  const push = ofAccount();
  if (!gatewayJid()) return { ok: false, error: NO_GATEWAY };
  try {
    push.address ??= await askPhoneForAddress();
    if (!push.address) return { ok: false, error: 'нет адреса для уведомлений' };
    await sendAddress(push.address);
    return { ok: true };
  } catch (error) {
    return { ok: false, error: notePushFailure('registration failed', error) };
  }
}

/** Asks the server to tell the gateway of what this device misses. */
export async function enableServerPush(): Promise<PushResult> {
  if (!getXmpp()) return { ok: false, error: 'нет соединения' };
  if (!gatewayJid()) return { ok: false, error: NO_GATEWAY };
  try {
    await requestServerPush('enable');
    appLog.info('push', 'server push enabled');
    ofAccount().error = null;
    return { ok: true };
  } catch (error) {
    return { ok: false, error: notePushFailure('enable failed', error) };
  }
}

/** Whether the account's server can wake devices; null without an answer. */
export async function checkServerPushSupport(): Promise<boolean | null> {
  const push = ofAccount();
  const jid = getLocalJid();
  const domain = getDomain() ?? (jid && jidDomain(jid));
  if (!getXmpp() || !domain) return null;
  const answer = jid ? await askForPushSupport(bareJid(jid)) : null;
  push.serverSupports = answer ?? (await askForPushSupport(domain));
  return push.serverSupports;
}

/** A new address of this device: the account is woken there from now on. */
export async function takePushAddress(address: PushAddress): Promise<void> {
  // It may come late, and then nobody is to be woken.
  if (!currentAccount().jid) return;
  Object.assign(ofAccount(), { address, isSent: false });
  await announceAddress();
}

/**
 * The server takes a session without this for one that never sleeps, and tells the gateway of
 * everything that this device gets anyway. So each session says it.
 */
export async function announceAddress(): Promise<void> {
  const push = ofAccount();
  if (!push.address || push.isLeaving) return;
  try {
    if (!push.isSent) await sendAddress(push.address);
    if (!push.isLeaving) await enableServerPush();
  } catch (error) {
    notePushFailure('post-registration failed', error);
  }
}

/** Remembers for the settings what went wrong, and gives it in words. */
export function notePushFailure(what: string, error: unknown): string {
  appLog.warn('push', what, error);
  const isPlain = error instanceof Error && !(error instanceof Failure);
  const text = isPlain ? error.message : errorText(error);
  ofAccount().error = text;
  return text;
}

/** Message route. Any contact could say that the gateway knows this device; only the gateway does. */
export function takePushConfirmation(message: XmlElement): boolean {
  if (!isPushConfirmation(message)) return false;
  if (isGateway(message.attrs.from)) notePushAck();
  else appLog.warn('push', 'confirmation of a stranger', { from: message.attrs.from });
  return true;
}

/** Whether some account's server hasn't been told yet that nobody is to be woken here. */
export function mayBeWoken(): boolean {
  return storedText.read(SENT_KEY) !== null;
}

/** The account goes, and its server wakes this device no longer. */
export async function disableServerPush(): Promise<void> {
  ofAccount().isLeaving = true;
  if (!getXmpp() || !gatewayJid() || !mayBeWoken()) return;
  try {
    await requestServerPush('disable', GOODBYE_LIMIT_MS);
    storedText.write(SENT_KEY, null);
    appLog.info('push', 'server push disabled');
  } catch (error) {
    appLog.warn('push', 'disable failed', error);
  }
}

function notePushAck(): void {
  ofAccount().gatewayAck = true;
  storedText.write(STALE_KEY, null);
  appLog.info('push', 'gateway confirmed registration');
}

async function sendAddress(address: PushAddress): Promise<void> {
  const push = ofAccount();
  push.gatewayAck = false;
  await sendPushRegistration(address);
  push.isSent = true;
  storedText.write(SENT_KEY, address.token);
}

/** The shell may know the address already when the runtime's own service doesn't. */
async function askPhoneForAddress(): Promise<PushAddress | null> {
  try {
    const { token } = (await phonePlugin('KeepAlive')?.pushToken()) ?? {};
    return token ? { token, platform: 'fcm' } : null;
  } catch (error) {
    appLog.warn('app', 'push token failed', error);
    return null;
  }
}
