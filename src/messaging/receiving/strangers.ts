import { currentAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage, Contact } from '../../chats/types';
import { isNeighbour, isUnanswered } from '../../chats/unanswered';
import type { BareJid } from '../../common/jid';

const DAY_MS = 24 * 3_600_000;
/** Nobody gets first letters from so many people in a day. */
const MAX_NEWCOMERS = 50;
/** Of somebody who gets no answer, about a thousand short messages are kept, or a thick book. */
const MAX_SIZE = 500_000;
const SIZE_OF_EMPTY = 500;

/**
 * Puts a message into its chat; false when it stands there already. Anybody can write, under any
 * number of addresses. So of people whom the user neither knows nor has ever answered, only as much
 * is kept as memory and disk don't notice.
 */
export function addWithinReason(peer: BareJid, message: ChatMessage): boolean {
  const { contacts, addMessage } = useSession.getState();
  const contact = findContact(contacts, peer);
  if (message.mine || !isUnanswered(contact ?? { jid: peer, name: '' })) return addMessage(message);
  if (!contact && countNewcomersLike(peer) >= MAX_NEWCOMERS) return false;
  const isAdded = addMessage(message);
  if (isAdded) shorten(peer);
  return isAdded;
}

function countNewcomersLike(peer: BareJid): number {
  const since = serverNow() - DAY_MS;
  const isLike = ({ jid }: Contact) => isNeighbour(jid) === isNeighbour(peer);
  return useSession
    .getState()
    .contacts.filter(
      (contact) => (contact.lastTs ?? 0) > since && isLike(contact) && isUnanswered(contact),
    ).length;
}

/** Takes away the older half at once, because each time the whole chat is written anew. */
function shorten(peer: BareJid): void {
  const list = useSession.getState().messagesWith(peer);
  const sizes = list.map(({ body }) => body.length + SIZE_OF_EMPTY);
  let size = sizes.reduce((sum, one) => sum + one, 0);
  if (size <= MAX_SIZE) return;
  const start = sizes.findIndex((one) => {
    size -= one;
    return size <= MAX_SIZE / 2;
  });
  const { messages } = useSession.getState();
  const chat = conversationKey(currentAccount().jid, peer);
  const kept = list.slice(Math.min(start + 1, list.length - 1));
  useSession.setState({ messages: { ...messages, [chat]: kept } });
}
