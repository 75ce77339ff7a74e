import type { BareJid } from '../common/jid';
import { currentAccount } from './account';
import { lookOf } from './alike';
import { addressName } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { isRoom } from './contact-list';
import { knownNames } from './known-names';
import type { Contact } from './types';

/** How the names look that several people have or had, and what they were read from. */
let read: { from: readonly unknown[]; looks: ReadonlySet<string> } = { from: [], looks: new Set() };

/** What the user calls somebody, with the address where it could be taken for another's name. */
export function nameAmong(
  name: string,
  jid: BareJid | null | undefined,
  contacts: readonly Contact[],
): string {
  if (!jid || !sharedLooks(contacts).has(lookOf(name))) return name;
  const address = addressName(jid, currentAccount().jid);
  return address === name ? name : `${name} · ${address}`;
}

function sharedLooks(contacts: readonly Contact[]): ReadonlySet<string> {
  const { byJid, get } = useChatPrefs.getState();
  const known = knownNames().read();
  const from = [contacts, byJid, known];
  if (from.every((source, index) => source === read.from[index])) return read.looks;
  const owners = new Map<string, string>();
  const looks = new Set<string>();
  const note = (name: string, jid: string) => {
    const look = lookOf(name);
    if (look && (owners.get(look) ?? jid) !== jid) looks.add(look);
    owners.set(look, jid);
  };
  for (const contact of contacts) {
    if (!isRoom(contact)) note(get(contact.jid).nickname || contact.name, contact.jid);
  }
  for (const [jid, names] of Object.entries(known)) for (const name of names) note(name, jid);
  read = { from, looks };
  return looks;
}
