import type { BareJid } from '../common/jid';
import { currentAccount } from './account';
import { addressName } from './chat-names';
import { useChatPrefs } from './chat-prefs';
import { isRoom } from './contact-list';
import { useSession } from './store';

/** The names that several of the user's people have, and what they were read from. */
let read: { from: readonly unknown[]; names: ReadonlySet<string> } = { from: [], names: new Set() };

/** What the user calls somebody, with the address where others are called so too. */
export function distinctName(name: string, jid: BareJid | null): string {
  if (!jid || !sharedNames().has(name)) return name;
  const address = addressName(jid, currentAccount().jid);
  return address === name ? name : `${name} · ${address}`;
}

function sharedNames(): ReadonlySet<string> {
  const { contacts } = useSession.getState();
  const { byJid, get } = useChatPrefs.getState();
  if (read.from[0] === contacts && read.from[1] === byJid) return read.names;
  const names = contacts
    .filter((contact) => !isRoom(contact))
    .map(({ jid, name }) => get(jid).nickname || name);
  const shared = names.filter((name, index) => names.indexOf(name) < index);
  read = { from: [contacts, byJid], names: new Set(shared) };
  return read.names;
}
