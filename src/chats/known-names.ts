import { isRecord } from '../common/record';
import { perAccount } from './account';

/** More than anybody's people ever get; a server could give them names without end. */
const MOST_KNOWN = 2000;

interface KnownName {
  /** Bare JID. */
  jid: string;
  name: string;
}

/**
 * What the user's people have been called on this device, in the order in which the names came. The list
 * of people is the server's, and it could give somebody's name to another.
 */
export const knownNames = perAccount(({ record }) => {
  const stored = record('orvanta.knownNames.v1:', readNames);
  return {
    read: stored.read,

    note(people: readonly KnownName[]): void {
      const known = stored.read();
      const isKnown = ({ jid, name }: KnownName) =>
        known.some((other) => other.jid === jid && other.name === name);
      const added = people.filter((person) => !isKnown(person));
      if (added.length > 0) stored.write([...known, ...added].slice(0, MOST_KNOWN));
    },

    /** The user has taken somebody off the list, and may call another one so. */
    forget(jid: string): void {
      stored.write(stored.read().filter((other) => other.jid !== jid));
    },
  };
});

function readNames(stored: unknown): readonly KnownName[] {
  return Array.isArray(stored) ? stored.filter(isKnownName) : [];
}

function isKnownName(value: unknown): value is KnownName {
  return isRecord(value) && typeof value.jid === 'string' && typeof value.name === 'string';
}
