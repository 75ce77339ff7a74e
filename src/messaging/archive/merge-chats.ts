import { compareMessages, messageKey } from '../../chats/conversation';
import { withoutHiddenMessages } from '../../chats/hidden-bodies';
import { mergeDuplicateMessage } from '../../chats/merge-message';
import { idInArchive, joinStanzaIds } from '../../chats/message-ids';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { isRecord, withFields } from '../../common/record';

type Messages = readonly ChatMessage[];

interface MergeOptions {
  /** The incoming list is what this device itself has stored, so its texts were decrypted here. */
  isOwnCopy?: boolean;
}

/** Files can be damaged, and one bad record must not keep a whole chat from being shown. */
export function isMessage(value: unknown): value is ChatMessage {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.from === 'string' &&
    typeof value.to === 'string' &&
    typeof value.body === 'string'
  );
}

/** Both lists as one, each message once. It is the current list itself when nothing is added. */
export function mergeChatLists(
  current: Messages,
  incoming: Messages,
  { isOwnCopy = false }: MergeOptions = {},
): Messages {
  const shown = withoutHiddenMessages(current);
  const other = withoutHiddenMessages(incoming);
  if (shown.length === 0) return inOrder(other);
  const merged = new Map(shown.map((message) => [messageKey(message), message]));
  let hasChanged = shown !== current;
  for (const message of other) {
    const key = messageKey(message);
    const known = merged.get(key);
    const better = known ? betterCopy(known, message, isOwnCopy) : message;
    if (better) merged.set(key, better);
    hasChanged ||= better !== null;
  }
  return hasChanged ? [...merged.values()].sort(compareMessages) : current;
}

/** What the second copy of a message makes of the first, or null when it brings nothing. */
function betterCopy(
  known: ChatMessage,
  other: ChatMessage,
  isOwnCopy: boolean,
): ChatMessage | null {
  const stanzaIds = joinStanzaIds(known.stanzaIds, other.stanzaIds);
  // An older copy still has the text.
  if (known.retracted) return changedCopy(known, { stanzaIds });
  if (!isOwnCopy) return mergeDuplicateMessage(known, other);
  if (mayReplaceWithStoredCopy(known, other)) {
    return { ...other, stanzaIds, reactions: known.reactions ?? other.reactions };
  }
  if (known.omemoError || other.omemoError || !isSameMessage(known, other)) {
    return mergeDuplicateMessage(known, other);
  }
  return changedCopy(known, { stanzaIds, ...missedChanges(known, other) });
}

function changedCopy(known: ChatMessage, fields: Partial<ChatMessage>): ChatMessage | null {
  const changed = withFields(known, fields);
  return changed === known ? null : changed;
}

/** What was done to a message while this device didn't look, and the other copy knows. */
function missedChanges(known: ChatMessage, other: ChatMessage): Partial<ChatMessage> {
  const { body, mediaKind, mediaUrl, fileName, mime } = other;
  const content = { body, mediaKind, mediaUrl, fileName, mime };
  if (other.retracted) return { ...content, retracted: true, reactions: undefined };
  // Somebody who took a reaction back has left an empty record.
  const reactions = known.reactions ?? other.reactions;
  return other.edited && !known.edited ? { ...content, edited: true, reactions } : { reactions };
}

/**
 * A message that was read once may come again and not open, because its key is spent. Then the
 * stored text counts, unless the second message claims another author.
 */
function mayReplaceWithStoredCopy(current: ChatMessage, stored: ChatMessage): boolean {
  const isReadable = stored.encrypted === true && !stored.omemoError && stored.body !== '';
  if (!current.omemoError || !isReadable || !isSameMessage(current, stored)) return false;
  const { authenticatedSender, mucNick } = current;
  if (!mucNick)
    return !authenticatedSender || bareJid(authenticatedSender) === bareJid(stored.from);
  if (authenticatedSender) return authenticatedSender === stored.authenticatedSender;
  // Nobody has proven who wrote it, but the room knows which message it is.
  const room = current.mine ? current.to : current.from;
  const idInRoom = idInArchive(current, room);
  return idInRoom !== undefined && idInRoom === idInArchive(stored, room);
}

function isSameMessage(a: ChatMessage, b: ChatMessage): boolean {
  return (
    a.id === b.id &&
    a.mine === b.mine &&
    bareJid(a.from) === bareJid(b.from) &&
    bareJid(a.to) === bareJid(b.to) &&
    (a.mucNick ?? '') === (b.mucNick ?? '')
  );
}

function inOrder(messages: Messages): Messages {
  const isInOrder = messages.every((message, at) => {
    const before = messages[at - 1];
    return !before || compareMessages(before, message) <= 0;
  });
  return isInOrder ? messages : messages.toSorted(compareMessages);
}
