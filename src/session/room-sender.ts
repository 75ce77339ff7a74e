import { NS, type XmlElement } from '../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../common/jid';

const fetched = new WeakSet<XmlElement>();

/**
 * The person behind a message in a room, as far as the room tells it. Of what it repeats, its
 * archive says who wrote it, because nicks change hands. Of what comes live it says nothing, and
 * whoever is there could put another's address into it.
 */
export function senderInRoom(
  message: XmlElement,
  resolveOccupant: (room: BareJid, nick: string) => BareJid | null,
): BareJid | null {
  const { from = '' } = message.attrs;
  // The archive's own word stands behind everything that the sender wrote.
  const details = isRepeated(message) ? message.getChildren('x', NS.MUC_USER).at(-1) : undefined;
  const writer = bareJid(details?.getChild('item')?.attrs.jid ?? '');
  return writer || resolveOccupant(bareJid(from), jidResource(from));
}

/**
 * Who wrote what a room repeats in the clear, where nothing else proves it. Only an archive that was
 * asked says so itself: what a room repeats to whoever enters may name anybody, in its sender's words.
 */
export function writerInArchive(message: XmlElement): BareJid | null {
  return fetched.has(message) ? senderInRoom(message, () => null) : null;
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
