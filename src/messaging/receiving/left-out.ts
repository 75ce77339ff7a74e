import { liveRoom } from '../../chats/live-rooms';
import { idInArchive } from '../../chats/message-ids';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { encryptedElement } from '../../omemo/recognise';
import { isRepeated } from '../../session/room-sender';
import type { IncomingStanza } from './incoming-stanza';
import { stanzaIdsOf } from './stanza-readers';

/** In messages: so far back it is looked up whether a room keeps what is said there. */
const RECENT = 50;

/**
 * The members of a room who never get a message, because it wasn't sealed for them, or because its room
 * was told to forget it before they come. Their devices say nothing of it, so everybody else would think
 * that they have read it too.
 */
export function leftOut(incoming: IncomingStanza): BareJid[] {
  const { stanza, isGroup, isMine, author, from } = incoming;
  if (!isGroup || isMine) return [];
  const keys = encryptedElement(stanza)?.getChild('header')?.getChildren('key') ?? [];
  const readers = keys.map(({ attrs }) => bareJid(attrs.jid ?? ''));
  // Other clients don't name them.
  const isSealedFor = (member: BareJid) =>
    readers.length === 0 || readers.includes(bareJid('')) || readers.includes(member);
  const present = [...liveRoom(from).occupants.values()];
  const isForAbsent = isKept(incoming);
  return useSession
    .getState()
    .getMucMemberBareJids(from)
    .filter((member) => member !== author)
    .filter((member) => !isSealedFor(member) || !(isForAbsent || present.includes(member)));
}

/** Whether the room has kept a message, unless it keeps none. */
function isKept({ stanza, from: room }: IncomingStanza): boolean {
  if (isRepeated(stanza) || idInArchive({ stanzaIds: stanzaIdsOf(stanza) }, room)) return true;
  const others = useSession.getState().messagesWith(room).slice(-RECENT);
  return !others.some((message) => idInArchive(message, room));
}
