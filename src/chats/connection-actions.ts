import { bareJid } from '../common/jid';
import { withFields } from '../common/record';
import { isRoom } from './contact-list';
import type { SessionAccess, SessionState } from './session-state';
import type { Contact } from './types';

export interface ConnectionActions {
  setConnecting(jid?: string): void;
  setOnline(fullJid: string): void;
  setError(text: string): void;
  /** A trouble that may leave the session online, or null once it is over. */
  noteStreamError(text: string | null): void;
  setOffline(options?: { clearJid?: boolean }): void;
  setReconnecting(): void;
}

export function connectionActions({ get, change }: SessionAccess): ConnectionActions {
  /** Whoever was in a room or call is unknown once the line is gone. */
  function leaveOnline(fields: Partial<SessionState>): void {
    const { conn, contacts } = get();
    change(conn === 'online' ? { ...fields, contacts: clearLiveRoomState(contacts) } : fields);
  }

  return {
    setConnecting: (jid) =>
      leaveOnline({ conn: 'connecting', error: null, ...(jid && { jid: bareJid(jid) }) }),

    setOnline: (fullJid) => change({ conn: 'online', jid: bareJid(fullJid), error: null }),

    setError: (text) => leaveOnline({ conn: 'error', error: text }),

    noteStreamError(text) {
      const { conn } = get();
      change({ conn: conn === 'online' || text === null ? conn : 'error', error: text });
    },

    setOffline({ clearJid = true } = {}) {
      leaveOnline({ conn: 'offline', ...(clearJid ? { jid: null } : {}) });
    },

    setReconnecting: () => leaveOnline({ conn: 'reconnecting' }),
  };
}

function clearLiveRoomState(contacts: readonly Contact[]): readonly Contact[] {
  return contacts.some(hasLiveRoomState)
    ? contacts.map((contact) =>
        hasLiveRoomState(contact) ? withoutLiveRoomState(contact) : contact,
      )
    : contacts;
}

function hasLiveRoomState(contact: Contact): boolean {
  return (
    isRoom(contact) &&
    Boolean(
      contact.mucJoined ||
        contact.mucOccupants?.length ||
        contact.callNicks?.length ||
        contact.callPreparingNicks?.length ||
        contact.mucMembers?.length ||
        Object.keys(contact.mucOccupantJids ?? {}).length,
    )
  );
}

function withoutLiveRoomState(contact: Contact): Contact {
  return withFields(contact, {
    mucJoined: false,
    mucOccupants: [],
    callNicks: [],
    callPreparingNicks: [],
    mucMembers: [],
    mucOccupantJids: {},
  });
}
