import { NS, type XmlElement } from '../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../common/jid';

const fetched = new WeakSet<XmlElement>();

/**
 * The person behind a sealed message in a room, as far as the room tells it: the seal proves it, once
 * anything of theirs has been opened before. Of what it repeats, its archive says who wrote it, because
 * nicks change hands. Of what comes live it says nothing, and whoever is there could put another's
 * address into it.
 */
export function senderInRoom(
  message: XmlElement,
  resolveOccupant: (room: BareJid, nick: string) => BareJid | null,
): BareJid | null {
  const { from = '' } = message.attrs;
  const writer = isRepeated(message) ? nameInArchive(message) : null;
  return writer ?? resolveOccupant(bareJid(from), jidResource(from));
}

/**
 * Who wrote what a room repeats in the clear, where nothing else proves it. Only an archive that was
 * asked says so itself: what a room repeats to whoever enters may name anybody, in its sender's words.
 */
export function writerInArchive(message: XmlElement): BareJid | null {
  return fetched.has(message) ? nameInArchive(message) : null;
}

/**
 * Whom the archive names as the writer. Its word stands behind everything that the sender wrote, and
 * behind the name that the room gives to each occupant. Of what was said while the room hid its people
 * the archive says nothing, and there the sender's own word would be the last.
 */
export function nameInArchive(message: XmlElement): BareJid | null {
  const children = message.getChildElements();
  const roomAt = children.findLastIndex((child) => child.is('occupant-id', NS.OCCUPANT_ID));
  const details = children.slice(roomAt + 1).findLast((child) => child.is('x', NS.MUC_USER));
  return bareJid(details?.getChild('item')?.attrs.jid ?? '') || null;
}

/** The message is the answer of the room's archive. */
export function noteFetched(message: XmlElement): void {
  fetched.add(message);
}

/** Whether the message comes out of the room's archive. */
export function isRepeated(message: XmlElement): boolean {
  const room = bareJid(message.attrs.from ?? '');
  return message.getChildren('delay', NS.DELAY).some(({ attrs }) => attrs.from === room);
}
