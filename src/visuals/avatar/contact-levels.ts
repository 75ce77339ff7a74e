import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { bareJid } from '../../common/jid';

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
