import { currentAccount, perAccount } from '../../chats/account';
import { findContact, isStranger } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import { jidDomain } from '../../common/jid';
import { getLastLogin } from '../../session/reconnect';

/** A server may keep its files under a name that isn't its own. */
const uploadHost = perAccount((account) =>
  account.record('orvanta.uploadHost.', (stored) => (typeof stored === 'string' ? stored : '')),
);

export function noteUploadHost(getUrl: string): void {
  const { hostname } = new URL(getUrl);
  if (uploadHost().read() !== hostname) uploadHost().write(hostname);
}

/** Whether the household's own server answers there. */
export function isOwnServer(url: string): boolean {
  return isOfDomain(url, currentAccount().jid);
}

/** Whether the household's server does without encryption. All others have it for their files, too. */
export function isWithoutCertificate(): boolean {
  return /^ws:/i.test(getLastLogin()?.service ?? '');
}

/**
 * Whether the file of a message may be fetched before anybody asks for it. Whoever runs its server
 * learns who reads the message, when and where. That of the user knows it anyway, and that of a
 * contact may; but others could put any address into a message. Without a certificate it may also be
 * that of a device at home, which often has a name of the household's server.
 */
export function isKnownServer(link: string, sender: string): boolean {
  const url = link.trim().replace(/^aesgcm:/i, 'https:');
  if (!URL.canParse(url) || new URL(url).protocol !== 'https:') return false;
  if (isOwnServer(url) || new URL(url).hostname === uploadHost().read()) return true;
  const contact = findContact(useSession.getState().contacts, sender);
  return contact !== undefined && !isStranger(contact) && isOfDomain(url, contact.jid);
}

function isOfDomain(url: string, jid: string): boolean {
  const { protocol, hostname } = new URL(url);
  const domain = jidDomain(jid);
  const isNamed = hostname === domain || hostname.endsWith(`.${domain}`);
  return domain !== '' && isNamed && /^https?:$/.test(protocol);
}
