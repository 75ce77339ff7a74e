import { create } from 'zustand';
import { withFields } from '../common/record';
import { enterAccount } from './account';
import { type ConnectionActions, connectionActions } from './connection-actions';
import { type ContactActions, contactActions } from './contact-actions';
import { forgetLive } from './live-rooms';
import { type MessageActions, messageActions } from './message-actions';
import { createMessageIndex } from './message-index';
import { createReaderCache } from './readers';
import { createRemovedContacts } from './removed-contacts';
import { type RoomActions, roomActions } from './room-actions';
import { INITIAL_SESSION_STATE, type SessionAccess, type SessionState } from './session-state';

export interface SessionStore
  extends SessionState,
    ConnectionActions,
    ContactActions,
    RoomActions,
    MessageActions {
  /** Forgets the account: the store is as it was before the first login. */
  reset(): void;
}

const index = createMessageIndex();
const readers = createReaderCache();

/** The one store of the session: who we are, the chat list and every message. */
export const useSession = create<SessionStore>()((set, get) => {
  const removed = createRemovedContacts();
  const access: SessionAccess = {
    get,
    change: (fields) => set((state) => withFields<SessionState>(state, fields)),
  };

  return {
    ...INITIAL_SESSION_STATE,
    ...connectionActions(access),
    ...contactActions(access, removed, index),
    ...roomActions(access),
    ...messageActions(access, removed, index, readers),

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
