import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { BuildConfig } from '../../platform/build';
import { appLog } from '../../platform/log';
import { storedText } from '../../platform/stored-text';
import { getLocalJid, getXmpp, requireXmpp } from '../runtime';

const PUSH_NS = 'urn:orvanta:push:0';
const SERVER_PUSH_NS = 'urn:xmpp:push:0';
const NODE_KEY = 'ruredazidar-push-node';

/** Where a push has to go to reach this device. */
export interface PushAddress {
  token: string;
  platform: 'fcm' | 'webpush';
  /** With them the gateway seals what it sends to a browser. */
  keys?: { p256dh: string; auth: string };
}

let unkeptNode: string | null = null;

/**
 * The service that wakes sleeping phones, and learns of every call and message that there is one. So
 * only whoever builds the client names it. Without one the text is empty, and nobody is told anything.
 */
export function gatewayJid(): string {
  return BuildConfig.pushGateway;
}

/** This device's name at the gateway, whoever is logged in. */
export function pushNode(): string {
  const known = storedText.read(NODE_KEY) ?? unkeptNode;
  if (known) return known;
  const random = Math.random().toString(36).slice(2, 10);
  const node = `dev-${random}${Date.now().toString(36)}`;
  // Two devices with one name would wake each other's owners, so there is no common one to fall to.
  if (!storedText.write(NODE_KEY, node)) unkeptNode = node;
  return node;
}

/** Tells the gateway who is woken at this address from now on. */
export async function sendPushRegistration({ token, platform, keys }: PushAddress): Promise<void> {
  const node = pushNode();
  const register = xml(
    'register',
    { xmlns: PUSH_NS },
    xml('node', null, node),
    xml('token', null, token),
    xml('platform', null, platform),
    xml('jid', null, bareJid(getLocalJid() ?? '')),
    keys && [xml('p256dh', null, keys.p256dh), xml('auth', null, keys.auth)],
  );
  await requireXmpp().send(toGateway('push', register));
  appLog.info('push', 'token sent to gateway', { gateway: gatewayJid(), node, platform });
}

/** Lets the account's server tell the gateway of what this device misses, or no longer (XEP-0357). */
export async function requestServerPush(
  wish: 'enable' | 'disable',
  timeoutMs?: number,
): Promise<void> {
  const element = xml(wish, { xmlns: SERVER_PUSH_NS, jid: gatewayJid(), node: pushNode() });
  const iq = xml('iq', { type: 'set', id: newStanzaId('push') }, element);
  await requireXmpp().iqCaller.request(iq, timeoutMs);
}

/** Whether `jid` says that it can wake devices; null when it doesn't answer. */
export async function askForPushSupport(jid: string): Promise<boolean | null> {
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const iq = xml('iq', { type: 'get', to: jid, id: newStanzaId('disco') }, query);
  try {
    const answer = await requireXmpp().iqCaller.request(iq);
    const features = answer.getChild('query', NS.DISCO_INFO)?.getChildren('feature') ?? [];
    const isSupported = features.some((feature) => feature.attrs.var === SERVER_PUSH_NS);
    appLog.info('push', 'server push support', { isSupported, features: features.length });
    return isSupported;
  } catch (error) {
    appLog.warn('push', 'disco failed', { jid, error });
    return null;
  }
}

/** Whether the message says that this device is known to the gateway, whoever says so. */
export function isPushConfirmation(message: XmlElement): boolean {
  return message.getChild('registered', PUSH_NS) !== undefined;
}

export function isGateway(jid = ''): boolean {
  const gateway = gatewayJid();
  return (
    gateway !== '' && bareJid(jid) === bareJid(gateway) && jidResource(jid) === jidResource(gateway)
  );
}

/** Wakes the phones of somebody who is being called. The gateway can't read what is sealed. */
export async function wakePeerForCall(
  peer: BareJid,
  sid: string,
  media: readonly string[],
): Promise<void> {
  const client = getXmpp();
  if (!client || !gatewayJid()) return;
  const call = xml(
    'call',
    { xmlns: PUSH_NS },
    xml('to', null, peer),
    xml('from', null, bareJid(getLocalJid() ?? '')),
    xml('sid', null, sid),
    xml('media', null, media.join(',')),
  );
  try {
    await client.send(toGateway('callwake', call));
    appLog.info('push', 'call wake sent', { peer, sid });
  } catch (error) {
    appLog.warn('push', 'call wake failed', error);
  }
}

function toGateway(idPrefix: string, content: XmlElement): XmlElement {
  const hints = ['no-store', 'no-permanent-store'].map((hint) => xml(hint, { xmlns: NS.HINTS }));
  const id = newStanzaId(idPrefix);
  return xml('message', { type: 'chat', to: gatewayJid(), id }, content, hints);
}
