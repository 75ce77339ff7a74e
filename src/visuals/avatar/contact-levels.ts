import { whileLoggedIn } from '../../chats/account';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';

const FIRST_IN_COLOUR = 7;
const IN_COLOUR = 13;

let indexed: readonly Contact[] = [];
let levels: ReadonlyMap<string, number> = new Map();

export function useStoredLevel(jid: string | undefined): number | undefined {
  return useSession(({ contacts }) => (jid ? storedLevel(contacts, jid) : undefined));
}

// A long chat list asks once per avatar after every change of the store.
function storedLevel(contacts: readonly Contact[], jid: string): number | undefined {
  if (contacts !== indexed) {
    indexed = contacts;
    levels = new Map(
      contacts.flatMap(({ jid, profileLevel }) =>
        profileLevel === undefined ? [] : [[jid, profileLevel]],
      ),
    );
  }
  return levels.size > 0 ? levels.get(bareJid(jid)) : undefined;
}

/** Nobody earns a level yet. So each chat has the planet of its address, the same on all devices. */
whileLoggedIn(() => {
  const giveLevels = () => {
    const { contacts, setContacts } = useSession.getState();
    const without = contacts.filter(({ profileLevel }) => profileLevel === undefined);
    if (without.length === 0) return;
    setContacts(without.map((contact) => ({ ...contact, profileLevel: planetOf(contact.jid) })));
  };
  giveLevels();
  return useSession.subscribe(({ contacts }, before) => {
    if (contacts !== before.contacts) giveLevels();
  });
});

function planetOf(jid: BareJid): number {
  let hash = 7;
  for (const character of jid) hash = (Math.imul(hash, 33) ^ character.charCodeAt(0)) >>> 0;
  return FIRST_IN_COLOUR + ((hash >>> 7) % IN_COLOUR);
}
