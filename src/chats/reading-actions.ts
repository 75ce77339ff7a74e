import type { BareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { updateContact } from './contact-list';
import { conversationKey, messagesIn } from './conversation';
import type { MessageIndex } from './message-index';
import { placeOf } from './message-order';
import { mirrorToPrefs } from './mirror';
import type { SessionAccess } from './session-state';
import type { ChatMessage } from './types';
import { isNews, type Unread } from './unread';

export interface ReadingActions {
  /** The user has read all that is there. */
  markRead(jid: BareJid): void;
  /** Takes over a read mark of another device; false when its message isn't loaded. */
  markReadUpTo(jid: BareJid, messageId: string): boolean;
  /** The loaded messages of a chat that nobody has read yet, the newest last. */
  unreadWith(jid: BareJid): readonly ChatMessage[];
  totalUnread(): number;
}

export function readingActions(
  { get, change }: SessionAccess,
  index: MessageIndex,
  unread: Unread,
): ReadingActions {
  /** false when the chat was read further already. */
  function moveMark(jid: BareJid, message: ChatMessage): boolean {
    const place = placeOf(messagesIn(get(), jid), message);
    if (place < unread.placeAfterMark(jid).start) return false;
    mirrorToPrefs((prefs) =>
      prefs.setReadState(jid, { readUpToId: message.id, readUpToTs: message.ts }),
    );
    return true;
  }

  return {
    markRead(jid) {
      // Something older may still be on its way, also when own words were written after it.
      const last = messagesIn(get(), jid).findLast(({ mine }) => !mine);
      if (last) moveMark(jid, last);
      // What isn't loaded yet was counted before.
      change({ contacts: updateContact(get().contacts, jid, () => ({ unread: 0 })) });
      mirrorToPrefs((prefs) => prefs.setReadState(jid, { unread: 0 }));
    },

    markReadUpTo(jid, messageId) {
      const { jid: account, messages } = get();
      if (!account || !messageId) return false;
      const [message] = index.find(messages, conversationKey(account, jid), messageId);
      if (!message) return false;
      if (!moveMark(jid, message)) {
        appLog.debug('msg', 'MDS-отметка старее локальной – игнорируем', { peer: jid, messageId });
      }
      return true;
    },

    unreadWith: (jid) =>
      messagesIn(get(), jid).slice(unread.placeAfterMark(jid).start).filter(isNews),
    totalUnread: () => get().contacts.reduce((sum, contact) => sum + (contact.unread ?? 0), 0),
  };
}
