import { perAccount } from '../../chats/account';
import { type BareJid, bareJid } from '../../common/jid';

/** The rooms that the account has deleted while their bookmarks were out of reach. */
export const deletedOffline = perAccount(({ record }) => {
  const stored = record('orvanta.rooms.deletedOffline.v1:', readRooms);
  return {
    note: (room: BareJid) => stored.write([...new Set([...stored.read(), room])]),

    /** The bookmarks that still have to go. Whoever takes them sees to it. */
    take(): readonly BareJid[] {
      const rooms = stored.read();
      if (rooms.length > 0) stored.write(null);
      return rooms;
    },
  };
});

function readRooms(stored: unknown): readonly BareJid[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter((room) => typeof room === 'string').map(bareJid);
}
