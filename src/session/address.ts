import { jidLocal } from '../common/jid';

/** The account that a login means. Of a name that is a whole address, the domain doesn't count. */
export function accountJid(user: string, domain: string): string {
  const name = user.includes('@') ? jidLocal(user) : user;
  return `${name}@${domain}`.toLowerCase();
}

/**
 * Where the server of `domain` is reached: at the configured address if it names another host, else
 * at the usual place on the domain. "" without a domain.
 */
export function buildXmppWsUrl(domain: string, configuredUrl: string): string {
  const host = domain.trim();
  const url = configuredUrl.trim();
  if (!host) return '';
  const configuredHost = hostOf(url);
  return configuredHost && configuredHost !== host.toLowerCase() ? url : defaultAddress(host);
}

/**
 * The same for stored settings. Each login stores its server's address, so what is stored may be
 * the usual place of the domain before; the next password must not go there.
 */
export function storedServerAddress(
  domain: string,
  stored: { xmppDomain: string; xmppWsUrl: string },
): string {
  return buildXmppWsUrl(domain, isUsualPlace(stored) ? '' : stored.xmppWsUrl);
}

/** Whether the stored address follows from the stored domain, and so has to change with it. */
export function isUsualPlace(stored: { xmppDomain: string; xmppWsUrl: string }): boolean {
  return stored.xmppWsUrl.trim() === defaultAddress(stored.xmppDomain.trim());
}

function defaultAddress(domain: string): string {
  return `wss://${domain}/xmpp-websocket`;
}

/** With its port, when one is given; "" for what is not an address. */
function hostOf(url: string): string {
  try {
    return new URL(url.replace(/^ws/, 'http')).host;
  } catch {
    return '';
  }
}
