import type { BareJid } from '../common/jid';
import { currentAccount } from './account';
import { lookOf } from './alike';
import { addressName, shownAddress } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { isRoom } from './contact-list';
import { knownNames } from './known-names';
import type { Contact } from './types';

/** Whose name it is, by how it looks; null where several people have it now. */
type Owners = ReadonlyMap<string, string | null>;

let read: { from: readonly unknown[]; owners: Owners } = { from: [], owners: new Map() };

/** What the user calls somebody, with the address where it could be taken for another's name. */
export function nameAmong(
  name: string,
  jid: BareJid | null | undefined,
  contacts: readonly Contact[],
): string {
  const owner = jid ? ownersAmong(contacts).get(lookOf(name)) : undefined;
  if (!jid || owner === undefined || owner === jid) return name;
  const { jid: account } = currentAccount();
  const address = addressName(jid, account);
  // An account on the own server may be called just as the user calls somebody else.
  return address === name ? shownAddress(jid, account) : `${name} · ${address}`;
}

function ownersAmong(contacts: readonly Contact[]): Owners {
  const { byJid, get } = useChatPrefs.getState();
  const known = knownNames().read();
  const from = [contacts, byJid, known];
  if (from.every((source, index) => source === read.from[index])) return read.owners;
  const now = new Map<string, string | null>();
  const given: { jid: string; name: string }[] = [];
  for (const contact of contacts.filter((one) => !isRoom(one))) {
    const { jid } = contact;
    const { nickname } = get(jid);
    if (nickname) given.push({ jid, name: nickname });
    const look = lookOf(nickname || contact.name);
    const isShared = now.has(look) && now.get(look) !== jid;
    if (look) now.set(look, isShared ? null : jid);
  }
  const owners = new Map(now);
  // Of all who were ever called so the first one keeps the name, unless the user has given it away here.
  for (const { jid, name } of [...known.toReversed(), ...given]) {
    const look = lookOf(name);
    if (now.get(look) !== null) owners.set(look, jid);
  }
  read = { from, owners };
  return owners;
}
