import { perAccount } from '../../chats/account';
import { type BareJid, bareJid } from '../../common/jid';

/**
 * The rooms that were to become cabins. Until one is closed to others it is none, so whatever an
 * earlier run or a broken line has left of them is removed.
 */
export const unfinishedCabins = perAccount(({ record }) => {
  const stored = record('orvanta.cabins.unfinished.v1:', readRooms);
  const underWay = new Set<BareJid>();
  return {
    begin(room: BareJid): void {
      underWay.add(room);
      stored.write([...stored.read(), room]);
    },
    isUnderWay: (room: BareJid) => underWay.has(room),
    giveUp: (room: BareJid) => void underWay.delete(room),

    /** It is a cabin now, or isn't there any more. */
    end(room: BareJid): void {
      underWay.delete(room);
      const others = stored.read().filter((other) => other !== room);
      stored.write(others.length > 0 ? others : null);
    },

    toRemove: (): readonly BareJid[] => stored.read().filter((room) => !underWay.has(room)),
  };
});

function readRooms(stored: unknown): readonly BareJid[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter((room) => typeof room === 'string').map(bareJid);
}
