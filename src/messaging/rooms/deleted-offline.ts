import { perAccount } from '../../chats/account';
import { bareJid } from '../../common/jid';

/** The rooms that the account has deleted while their bookmarks were out of reach. */
export const deletedOffline = perAccount(({ record }) => {
  const stored = record('orvanta.rooms.deletedOffline.v1:', readRooms);
  return {
    note: (room: string) => stored.write([...new Set([...stored.read(), bareJid(room)])]),

    /** The bookmarks that still have to go. Whoever takes them sees to it. */
    take(): readonly string[] {
      const rooms = stored.read();
      if (rooms.length > 0) stored.write(null);
      return rooms;
    },
  };
});

function readRooms(stored: unknown): readonly string[] {
  return Array.isArray(stored) ? stored.filter((room) => typeof room === 'string') : [];
}
