import { bareJid, jidDomain, jidLocal } from '../../common/jid';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { getDomain, getLocalJid } from '../../session/runtime';

/** Where a server has its rooms. */
export function mucServiceHost(domain: string | null = getDomain()): string {
  return `groups.${(domain || DEFAULT_CHAT_DOMAIN).toLowerCase()}`;
}

/** The nickname that an account has in rooms unless it chose another. */
export function nickFromJid(jid: string | null = getLocalJid()): string {
  return jidLocal(jid ?? '') || 'user';
}

/**
 * Rooms live on domains of their own, so an address tells it before the room is on the list. A household
 * may call its server so, too, and people there are no rooms.
 */
export function isLikelyMucJid(jid: string): boolean {
  const domain = jidDomain(bareJid(jid));
  return domain !== getDomain()?.toLowerCase() && /^muc\.|conference|(?:^|\.)groups\./.test(domain);
}
