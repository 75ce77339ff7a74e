import type { BareJid } from '../common/jid';
import { currentAccount } from './account';
import { addressName } from './chat-names';

interface Named {
  jid: BareJid | null;
  name: string;
}

/** What somebody is called beside these people: whoever has a namesake there comes with the address. */
export function nameAmong({ jid, name }: Named, people: readonly Named[]): string {
  const isShared = people.some(
    (other) => other.jid !== jid && other.name.toLowerCase() === name.toLowerCase(),
  );
  const address = jid && isShared ? addressName(jid, currentAccount().jid) : name;
  return address === name ? name : `${name} · ${address}`;
}
