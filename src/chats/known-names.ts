import { isRecord } from '../common/record';
import { perAccount } from './account';

/** More than anybody changes them. */
const MOST_OF_ONE = 20;

/**
 * What the user's people have been called on this device, by their bare JIDs. The list of people is the
 * server's, and it could give somebody's name to another.
 */
export const knownNames = perAccount(({ record }) => {
  const stored = record('orvanta.knownNames.v1:', readNames);
  return {
    read: stored.read,

    note(people: readonly { jid: string; name: string }[]): void {
      const known = new Map(Object.entries(stored.read()));
      let isNews = false;
      for (const { jid, name } of people) {
        const names = known.get(jid) ?? [];
        if (names.includes(name) || names.length >= MOST_OF_ONE) continue;
        known.set(jid, [...names, name]);
        isNews = true;
      }
      if (isNews) stored.write(Object.fromEntries(known));
    },

    /** The user has taken somebody off the list, and may call another one so. */
    forget(jid: string): void {
      const { [jid]: _names, ...others } = stored.read();
      stored.write(others);
    },
  };
});

function readNames(stored: unknown): Readonly<Record<string, readonly string[]>> {
  const entries = Object.entries(isRecord(stored) ? stored : {}).map(
    ([jid, names]) =>
      [jid, Array.isArray(names) ? names.filter((name) => typeof name === 'string') : []] as const,
  );
  return Object.fromEntries(entries);
}
