import type { BareJid } from '../common/jid';
import { findContact, orderContacts, updateContact } from './contact-list';
import { conversationKey, messagesIn, peerIn } from './conversation';
import { newsBeganAt } from './first-look';
import type { MessageIndex } from './message-index';
import { placeOf } from './message-order';
import { mirrorToPrefs, storedReadState } from './mirror';
import type { SessionAccess, SessionState } from './session-state';
import type { ChatMessage, ChatPrefsEntry } from './types';

type PrefsByJid = Readonly<Record<string, ChatPrefsEntry>>;

export type Unread = ReturnType<typeof createUnread>;

/** Whether a message waits for the user until they have read it. */
export function isNews({ mine, retracted, lock }: ChatMessage): boolean {
  return !mine && !retracted && lock !== 'earlier';
}

/**
 * What is unread follows from a chat's list and its read mark alone. So whatever comes twice, late or
 * in another order, the count is right, and the same on each device of the account.
 */
export function createUnread({ get, change }: SessionAccess, index: MessageIndex) {
  /** The place in the chat's list behind what was read, and whether older unread ones may be missing. */
  function placeAfterMark(jid: BareJid): { start: number; mayLackSome: boolean } {
    const { jid: account, messages, pastSince } = get();
    const list = messagesIn(get(), jid);
    const { readUpToId = '', readUpToTs = newsBeganAt() } = storedReadState(jid);
    // An archive knows another time of the message than the device that was there when it came.
    const marked = index
      .find(messages, conversationKey(account ?? '', jid), readUpToId)
      .find(({ id }) => id === readUpToId);
    if (marked) return { start: placeOf(list, marked) + 1, mayLackSome: false };
    const last = list.findLastIndex(({ ts }) => ts <= readUpToTs);
    return { start: last + 1, mayLackSome: readUpToTs < pastSince };
  }

  function count(jid: BareJid, known: number): number {
    const { jid: account, messages } = get();
    const list = messages[conversationKey(account ?? '', jid)];
    if (!list) return known;
    const { start, mayLackSome } = placeAfterMark(jid);
    let unread = 0;
    for (let at = start; at < list.length; at++) if (isNews(list[at] as ChatMessage)) unread++;
    return mayLackSome ? Math.max(unread, known) : unread;
  }

  function recount(jids: readonly BareJid[]): void {
    const { contacts } = get();
    let counted = contacts;
    for (const jid of jids) {
      counted = updateContact(counted, jid, ({ unread = storedReadState(jid).unread ?? 0 }) => ({
        unread: count(jid, unread),
      }));
    }
    if (counted === contacts) return;
    change({ contacts: orderContacts(counted) });
    for (const jid of jids) {
      const unread = findContact(counted, jid)?.unread;
      // For the next start, until the list is loaded.
      mirrorToPrefs((prefs) => prefs.setReadState(jid, { unread }));
    }
  }

  return {
    placeAfterMark,

    followSession(state: SessionState, before: SessionState): void {
      const { jid: account, contacts, messages, pastSince } = state;
      if (!account) return;
      const isPastHere = pastSince !== before.pastSince;
      const changed = new Set(isPastHere ? contacts.map(({ jid }) => jid) : []);
      if (messages !== before.messages) {
        for (const [chat, list] of Object.entries(messages)) {
          if (list !== before.messages[chat]) changed.add(peerIn(chat, account));
        }
      }
      if (contacts !== before.contacts) {
        for (const { jid, unread } of contacts) if (unread === undefined) changed.add(jid);
      }
      if (changed.size > 0) recount([...changed]);
    },

    followMarks(byJid: PrefsByJid, before: PrefsByJid): void {
      if (byJid === before) return;
      const hasMoved = ({ jid }: { jid: BareJid }) =>
        byJid[jid]?.readUpToId !== before[jid]?.readUpToId ||
        byJid[jid]?.readUpToTs !== before[jid]?.readUpToTs;
      const moved = get().contacts.filter(hasMoved);
      if (moved.length > 0) recount(moved.map(({ jid }) => jid));
    },
  };
}
