import { perAccount } from '../../chats/account';
import { type BareJid, bareJid } from '../../common/jid';

/** The rooms that the account had noted when this device knew last. */
export const notedRooms = perAccount(({ record }) => {
  const stored = record('orvanta.rooms.noted.v1:', readRooms);
  const othersThan = (room: BareJid) => (stored.read() ?? []).filter((other) => other !== room);
  return {
    /** Tells whether it is a new one. */
    add(room: BareJid): boolean {
      const isNew = !stored.read()?.includes(room);
      if (isNew) stored.write([...othersThan(room), room]);
      return isNew;
    },
    drop: (room: BareJid) => stored.write(othersThan(room)),

    /** These are all of them now. Gives what was known before, null when nothing was. */
    replace(rooms: readonly BareJid[]): readonly BareJid[] | null {
      const before = stored.read();
      stored.write(rooms);
      return before;
    },
  };
});

function readRooms(stored: unknown): readonly BareJid[] | null {
  if (!Array.isArray(stored)) return null;
  return stored.filter((room) => typeof room === 'string').map(bareJid);
}
