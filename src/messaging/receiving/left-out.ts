import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { encryptedElement } from '../../omemo/recognise';
import type { IncomingStanza } from './incoming-stanza';

/**
 * The members of a room for whom a message wasn't sealed. Their devices say nothing of it, so everybody
 * else would think that they have read it too.
 */
export function leftOut({ stanza, isGroup, isMine, author, from }: IncomingStanza): BareJid[] {
  const keys = encryptedElement(stanza)?.getChild('header')?.getChildren('key') ?? [];
  const readers = keys.map(({ attrs }) => bareJid(attrs.jid ?? ''));
  // Other clients don't name them.
  if (!isGroup || isMine || readers.length === 0 || readers.includes(bareJid(''))) return [];
  return useSession
    .getState()
    .getMucMemberBareJids(from)
    .filter((member) => member !== author && !readers.includes(member));
}
