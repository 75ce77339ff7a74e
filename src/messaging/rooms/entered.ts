/*
 * Keeps for each account a stored record from room address to the server time of this device's
 * first noted entry.
 */
import { perAccount } from '../../chats/account';
import { serverNow } from '../../chats/server-clock';
import type { BareJid } from '../../common/jid';
import { isRecord, ownValue } from '../../common/record';

/** Since when this device has been in each room, whose chat may still be empty. */
export const enteredRooms = perAccount(({ record }) => {
  const stored = record('orvanta.enteredRooms.v1:', readTimes);
  return {
    since: (room: BareJid): number | undefined => ownValue(stored.read(), room),
    note(room: BareJid): void {
      const times = stored.read();
      // Joining notes the room after every success, so a time already there must stay.
      if (ownValue(times, room) === undefined) stored.write({ ...times, [room]: serverNow() });
    },
  };
});

function readTimes(stored: unknown): Readonly<Record<string, number>> {
  const entries = Object.entries(isRecord(stored) ? stored : {});
  // Drops what isn't a number other than zero: "1700" becomes 1700, null and "abc" go.
  return Object.fromEntries(
    entries.flatMap(([room, at]) => (Number(at) ? [[room, Number(at)]] : [])),
  );
}
