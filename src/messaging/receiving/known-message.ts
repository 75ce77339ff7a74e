import { messageKey } from '../../chats/conversation';
import { idInArchive, joinStanzaIds, stableIdOf } from '../../chats/message-ids';
import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, StanzaIdRef } from '../../chats/types';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { isOmemoMessage } from '../../omemo/recognise';
import type { ParsedMessage } from './parse';
import { stanzaIdsOf } from './stanza-readers';

/** The stanza's message, if this device has opened it before. */
export function findKnown(
  peer: BareJid,
  stanza: XmlElement,
  me: string,
  archiveId = '',
): ChatMessage | undefined {
  const { type, from = me } = stanza.attrs;
  const id = stableIdOf(stanza) || archiveId;
  const known = useSession.getState().findMessage(peer, id);
  if (known?.id !== id || known.omemoError) return undefined;
  // Reading a text in the clear once more costs nothing, and it may be another one.
  const isSameText = isOmemoMessage(stanza)
    ? !isAnotherInRoom(known, { ...known, stanzaIds: stanzaIdsOf(stanza) })
    : known.body === stanza.getChildText('body');
  const isSameAuthor =
    type === 'groupchat'
      ? known.mucNick === jidResource(from)
      : known.mine === (bareJid(from) === me);
  return isSameAuthor && isSameText ? known : undefined;
}

/**
 * Whether the room knows two messages where their sender has named one. He may have sent it again after
 * a break, or some have read the first one and nobody but the others is to read the second.
 */
function isAnotherInRoom(known: ChatMessage, message: ChatMessage): boolean {
  const { mucNick, mine, from: room } = message;
  const id = idInArchive(message, room);
  if (mucNick === undefined || mine || id === undefined) return false;
  // Some rooms tell their ids only later, and an edited text can't be compared any more.
  return idInArchive(known, room) === undefined
    ? !known.edited
    : !known.stanzaIds?.some((ref) => ref.id === id);
}

/**
 * Some programs number their messages from 1 whenever they start, and anybody can take the id of what
 * somebody else has written. A second text in the clear under a name that is taken, any second one in a
 * room, and any by another author, goes by the name that the archive gave it: whoever deletes it must not
 * lose the first.
 */
export function withOwnNames(peer: BareJid, messages: readonly ChatMessage[]): ChatMessage[] {
  const { jid, findMessage, messagesWith } = useSession.getState();
  const named: ChatMessage[] = [];
  for (const message of messages) {
    const archive = message.mucNick === undefined ? (jid ?? '') : peer;
    const isNamesake = (other: ChatMessage) =>
      other.id === message.id &&
      messageKey(other) === messageKey(message) &&
      !other.encrypted &&
      !other.omemoError &&
      other.body !== message.body &&
      idInArchive(other, archive) !== idInArchive(message, archive);
    const isOfOther = (other: ChatMessage) =>
      other.id === message.id && messageKey(other) !== messageKey(message);
    const isPlain = !message.encrypted && !message.omemoError;
    const known = findMessage(peer, message.id) ? messagesWith(peer) : [];
    const isSecond = (other: ChatMessage) =>
      other.id === message.id &&
      messageKey(other) === messageKey(message) &&
      !other.omemoError &&
      other.body !== message.body &&
      isAnotherInRoom(other, message);
    const isTaken = [...known, ...named].some(
      (other) =>
        (!message.mine && isOfOther(other)) || (isPlain && isNamesake(other)) || isSecond(other),
    );
    named.push(isTaken ? { ...message, id: idInArchive(message, archive) ?? message.id } : message);
  }
  return named;
}

/** What reading the stanza of a known message once more would give. */
export function parsedCopy(
  stanza: XmlElement,
  known: ChatMessage,
  archiveIds: StanzaIdRef[] = [],
): ParsedMessage {
  const { id, from } = stanza.attrs;
  return {
    msg: { ...known, stanzaIds: joinStanzaIds(stanzaIdsOf(stanza), archiveIds) },
    stanzaId: id,
    wantsReceipt: stanza.getChild('request', NS.RECEIPTS) !== undefined,
    fullFrom: from || known.from,
  };
}
