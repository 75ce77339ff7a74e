/*
 * Pure helpers for the list of cabins: they find, replace and parse entries without touching
 * storage or the given list. Parsed data counts as unknown, so each field is checked before it is
 * kept.
 */
import { type BareJid, bareJid } from '../../common/jid';
import { isRecord } from '../../common/record';
import { cutText, oneLine } from '../../common/text';
import type { Cabin } from './state';

const MAX_NAME_LENGTH = 48;

/** Exactly four digits. */
export function isCabinPin(pin: unknown): pin is string {
  return typeof pin === 'string' && /^[0-9]{4}$/.test(pin);
}

export function findCabin(cabins: readonly Cabin[], room: BareJid): Cabin | undefined {
  return cabins.find(({ jid }) => jid === room);
}

/** What is written anew stands at the end. */
export function withCabin(cabins: readonly Cabin[], { name, members, ...cabin }: Cabin): Cabin[] {
  // The old entry goes as a whole, so a caller who wants to keep its PIN or naming time has to
  // pass them along.
  const others = cabins.filter(({ jid }) => jid !== cabin.jid);
  const people = [...new Set(members)];
  // Others may have thought of it.
  const title = cutText(oneLine(name), MAX_NAME_LENGTH);
  return [...others, { ...cabin, name: title, members: people }];
}

/** null for what is no catalog. */
export function readCatalog(catalog: unknown): readonly Cabin[] | null {
  if (!isRecord(catalog)) return null;
  // A record without a list is an empty catalog, not null; a bad entry gives an empty array and
  // drops out alone.
  return Array.isArray(catalog.rooms) ? catalog.rooms.flatMap(readCabin) : [];
}

function readCabin(entry: unknown): Cabin[] {
  if (!isRecord(entry) || typeof entry.jid !== 'string') return [];
  const { jid, name, members, pin, namedAt } = entry;
  const people = Array.isArray(members) ? members.filter((one) => typeof one === 'string') : [];
  return [
    {
      jid: bareJid(jid),
      name: cutText(typeof name === 'string' ? name : '', MAX_NAME_LENGTH),
      members: people.map(bareJid),
      ...(isCabinPin(pin) && { pin }),
      ...(typeof namedAt === 'number' && { namedAt }),
    },
  ];
}
