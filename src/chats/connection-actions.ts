/*
 * Keeps the state of the connection and the last error in the session. Each change that takes the
 * session away from online goes through `leaveOnline`, which also clears who was in rooms, while
 * `noteStreamError` can record a trouble without ending an online session.
 */
import { bareJid } from '../common/jid';
import { emptyLiveRooms } from './live-rooms';
import type { SessionAccess, SessionState } from './session-state';
import type { Contact } from './types';

export interface ConnectionActions {
  setConnecting(jid?: string): void;
  setOnline(fullJid: string): void;
  setError(text: string): void;
  /** A trouble that may leave the session online, or null once it is over. */
  noteStreamError(text: string | null): void;
  setReconnecting(): void;
}

export function connectionActions({ get, change }: SessionAccess): ConnectionActions {
  /** Whoever was in a room or call is unknown once the line is gone. */
  function leaveOnline(fields: Partial<SessionState>): void {
    // Read before the change, because only a session that was online has anything to clear; a
    // second failed attempt changes just the given fields.
    const { conn, contacts } = get();
    if (conn === 'online') emptyLiveRooms();
    change(conn === 'online' ? { ...fields, contacts: withoutMembers(contacts) } : fields);
  }

  return {
    // Without an address, the one known so far stays.
    setConnecting: (jid) =>
      leaveOnline({ conn: 'connecting', error: null, ...(jid && { jid: bareJid(jid) }) }),

    setOnline: (fullJid) => change({ conn: 'online', jid: bareJid(fullJid), error: null }),

    setError: (text) => leaveOnline({ conn: 'error', error: text }),

    noteStreamError(text) {
      const { conn } = get();
      // Online stays online, and null clears the text without touching the state; otherwise a
      // trouble turns the state into an error.
      change({ conn: conn === 'online' || text === null ? conn : 'error', error: text });
    },

    setReconnecting: () => leaveOnline({ conn: 'reconnecting' }),
  };
}

function withoutMembers(contacts: readonly Contact[]): readonly Contact[] {
  // Returns the same list when no room has members, so nothing seems changed.
  return contacts.some(({ mucMembers }) => mucMembers?.length)
    ? contacts.map((contact) =>
        contact.mucMembers?.length ? { ...contact, mucMembers: [] } : contact,
      )
    : contacts;
}
