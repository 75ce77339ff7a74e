import { currentAccount } from '../../chats/account';
import { chatName } from '../../chats/chat-name';
import { isOwnPerson } from '../../chats/contact-list';
import { useSession } from '../../chats/store';
import type { Contact, MucMember } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { compareNames } from '../../common/text';
import { useFacts } from '../facts';

export interface Person {
  jid: BareJid;
  name: string;
}

/**
 * Whom the user may ask into a cabin, by name: the contacts whose presence they get. Whoever has access
 * already is there too, or it could never be taken away.
 */
export function useOwnPeople(members: readonly MucMember[] = []): readonly Person[] {
  const names = useFacts(() => {
    const contacts = useSession.getState().contacts.filter(isOffered);
    const own = currentAccount().jid;
    const people = [...contacts, ...members.filter(({ jid }) => jid !== own)];
    return new Map(people.map(({ jid }) => [jid, chatName(jid)]));
  });
  return [...names]
    .map(([jid, name]) => ({ jid, name }))
    .sort((a, b) => compareNames(a.name, b.name));
}

function isOffered(contact: Contact): boolean {
  return isOwnPerson(contact) && contact.jid !== currentAccount().jid;
}
