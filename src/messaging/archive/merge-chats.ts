import { compareMessages, messageKey } from '../../chats/conversation';
import { withoutHiddenMessages } from '../../chats/hidden-bodies';
import { mergeDuplicateMessage } from '../../chats/merge-message';
import { joinStanzaIds } from '../../chats/message-ids';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';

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
  if (isOwnCopy && mayReplaceWithStoredCopy(known, other)) {
    return { ...other, stanzaIds: joinStanzaIds(known.stanzaIds, other.stanzaIds) };
  }
  return mergeDuplicateMessage(known, other);
}

/**
 * A message that was read once may come again and not open, because its key is spent. Then the
 * stored text counts, unless the second message claims another author.
 */
function mayReplaceWithStoredCopy(current: ChatMessage, stored: ChatMessage): boolean {
  const isReadable = stored.encrypted === true && !stored.omemoError && stored.body !== '';
  if (!current.omemoError || !isReadable) return false;
  const isSame =
    current.id === stored.id &&
    current.mine === stored.mine &&
    bareJid(current.from) === bareJid(stored.from) &&
    bareJid(current.to) === bareJid(stored.to) &&
    (current.mucNick ?? '') === (stored.mucNick ?? '');
  if (!isSame) return false;
  const { authenticatedSender } = current;
  return current.mucNick
    ? authenticatedSender !== undefined && authenticatedSender === stored.authenticatedSender
    : !authenticatedSender || bareJid(authenticatedSender) === bareJid(stored.from);
}

function inOrder(messages: Messages): Messages {
  const isInOrder = messages.every((message, at) => {
    const before = messages[at - 1];
    return !before || compareMessages(before, message) <= 0;
  });
  return isInOrder ? messages : messages.toSorted(compareMessages);
}
