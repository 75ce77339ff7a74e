import { bareJid, jidResource } from '../common/jid';
import { findContact } from './contact-list';
import { NS, type XmlElement } from './stanza';
import { useSession } from './store';

/**
 * Who wrote a message to a room and has left since, as the room's archive tells it. Whoever is there
 * could put another's address into a message, and not every server takes it out again.
 */
export function absentSender(message: XmlElement): string | null {
  const { from = '' } = message.attrs;
  const room = findContact(useSession.getState().contacts, from);
  if (!room || room.mucOccupants?.includes(jidResource(from))) return null;
  // The archive's own word stands behind everything that the sender wrote.
  const details = message.getChildren('x', NS.MUC_USER).at(-1);
  return bareJid(details?.getChild('item')?.attrs.jid ?? '') || null;
}
