import { create } from 'zustand';
import { withFields } from '../common/record';
import { enterAccount } from './account';
import { useChatPrefs } from './chat-prefs';
import { type ConnectionActions, connectionActions } from './connection-actions';
import { type ContactActions, contactActions } from './contact-actions';
import { forgetLive } from './live-rooms';
import { type MessageActions, messageActions } from './message-actions';
import { createMessageIndex } from './message-index';
import { createReaderCache } from './readers';
import { type ReadingActions, readingActions } from './reading-actions';
import { createRemovedContacts } from './removed-contacts';
import { type RoomActions, roomActions } from './room-actions';
import { INITIAL_SESSION_STATE, type SessionAccess, type SessionState } from './session-state';
import { createUnread } from './unread';

export interface SessionStore
  extends SessionState,
    ConnectionActions,
    ContactActions,
    RoomActions,
    MessageActions,
    ReadingActions {
  /** Forgets the account: the store is as it was before the first login. */
  reset(): void;
}

const index = createMessageIndex();
const readers = createReaderCache();
const access: SessionAccess = {
  get: () => useSession.getState(),
  change: (fields) => useSession.setState((state) => withFields<SessionState>(state, fields)),
};
const unread = createUnread(access, index);

/** The one store of the session: who we are, the chat list and every message. */
export const useSession = create<SessionStore>()(() => {
  const removed = createRemovedContacts();

  return {
    ...INITIAL_SESSION_STATE,
    ...connectionActions(access),
    ...contactActions(access, removed),
    ...roomActions(access),
    ...messageActions(access, removed, index, readers),
    ...readingActions(access, index, unread),

    reset() {
      removed.clear();
      forgetLive();
      access.change(INITIAL_SESSION_STATE);
    },
  };
});

// History is loaded past the actions, and no message that comes later should wait for its index.
useSession.subscribe(({ messages }) => index.catchUp(messages));

// Before anybody else hears of it, so that what belongs to the account is there by then.
useSession.subscribe(({ jid }, before) => {
  if (jid !== before.jid) enterAccount(jid);
});

// Before any screen hears of a message or a mark, so that each sees the count that goes with it.
useSession.subscribe(unread.followSession);
useChatPrefs.subscribe(({ byJid }, before) => unread.followMarks(byJid, before.byJid));
