import { useChatPrefs } from '../../chats/chat-prefs';
import { orderContacts } from '../../chats/contact-list';
import { conversationKey } from '../../chats/conversation';
import { isFuture, isWrongDate, serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage, ChatPrefsEntry, MessageMap } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { bareJid } from '../../common/jid';
import { withFields } from '../../common/record';

const PREFS_TIMES = ['lastTs', 'readUpToTs', 'peerReadUpToTs'] as const;

/**
 * Online step, once the server's time is known. A wrong clock can have left times that are still to
 * come: such messages would stay below all later ones, and those would count as read.
 */
export function settleFutureTimes(): void {
  const { jid, messages, contacts } = useSession.getState();
  const settled: MessageMap = Object.fromEntries(
    Object.entries(messages).map(([chat, list]) => [chat, withoutFutureTimes(list)]),
  );
  if (Object.entries(settled).some(([chat, list]) => list !== messages[chat])) {
    useSession.setState({ messages: settled });
  }
  if (contacts.some(({ lastTs = 0 }) => isFuture(lastTs))) {
    const lastTsOf = (peer: BareJid) => settled[conversationKey(jid ?? '', peer)]?.at(-1)?.ts;
    const listed = contacts.map((contact) =>
      isFuture(contact.lastTs ?? 0) ? { ...contact, lastTs: lastTsOf(contact.jid) } : contact,
    );
    useSession.setState({ contacts: orderContacts(listed) });
  }
  for (const [chat, entry] of Object.entries(useChatPrefs.getState().byJid)) {
    const gone: Partial<ChatPrefsEntry> = {};
    for (const field of PREFS_TIMES) if (isFuture(entry[field] ?? 0)) gone[field] = undefined;
    useChatPrefs.getState().patch(bareJid(chat), gone);
  }
}

/** The messages in their order, the last ones with earlier times where those were still to come. */
export function withoutFutureTimes(list: readonly ChatMessage[]): readonly ChatMessage[] {
  if (!isWrongDate(list.at(-1)?.ts ?? 0)) return list;
  // Most got their time from this device, whose clock may still be as fast as it was then.
  const aheadMs = Date.now() - serverNow();
  let last: number | undefined;
  return list.map((message) => {
    if (!isWrongDate(message.ts)) {
      last = message.ts;
      return message;
    }
    const ts = message.ts - aheadMs;
    const believable = isFuture(ts) ? (last ?? serverNow()) : ts;
    last = last === undefined ? believable : Math.max(last + 1, believable);
    return withFields(message, { ts: last });
  });
}
