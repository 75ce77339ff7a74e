import { perAccount } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord, withoutKey } from '../../common/record';

/** Making a cabin never takes longer. Another tab of this browser may be at it. */
const UNDER_WAY_MS = 60_000;

/**
 * The rooms that were to become cabins. Until one is closed to others it is none, so whatever a crash
 * or a broken line has left of them is removed.
 */
export const unfinishedCabins = perAccount(({ record }) => {
  const begun = record('orvanta.cabins.unfinished.v1:', readTimes);
  const givenUp = new Set<string>();
  const isUnderWay = (room: string) =>
    !givenUp.has(room) && serverNow() - (begun.read()[room] ?? 0) < UNDER_WAY_MS;
  return {
    begin: (room: BareJid) => begun.write({ ...begun.read(), [room]: serverNow() }),
    isUnderWay,
    giveUp: (room: BareJid) => givenUp.add(room),

    /** It is a cabin now, or isn't there any more. */
    end(room: BareJid): void {
      const others = withoutKey(begun.read(), room);
      begun.write(Object.keys(others).length > 0 ? others : null);
    },

    toRemove: (): readonly BareJid[] =>
      Object.keys(begun.read())
        .filter((room) => !isUnderWay(room))
        .map(bareJid),
  };
});

function readTimes(stored: unknown): Readonly<Record<string, number>> {
  const entries = Object.entries(isRecord(stored) ? stored : {});
  return Object.fromEntries(entries.map(([room, at]) => [room, Number(at) || 0]));
}
