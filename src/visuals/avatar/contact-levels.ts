import { useSyncExternalStore } from 'react';
import { bareJid } from '../../common/jid';

interface ContactWithLevel {
  jid: string;
  profileLevel?: number;
}

/** Where the levels of contacts are kept. The list is replaced whenever it changes. */
export interface ContactLevelSource {
  contacts(): readonly ContactWithLevel[];
  subscribe(listener: () => void): () => void;
}

const NOBODY: readonly ContactWithLevel[] = [];

let source: ContactLevelSource = { contacts: () => NOBODY, subscribe: () => () => {} };
let indexed: readonly ContactWithLevel[] = NOBODY;
let levels: ReadonlyMap<string, number> = new Map();

/** Call before the first avatar is drawn. */
export function provideContactLevels(next: ContactLevelSource): void {
  source = next;
}

export function useStoredLevel(jid: string | undefined): number | undefined {
  return useSyncExternalStore(subscribe, () => (jid ? storedLevel(jid) : undefined));
}

function subscribe(listener: () => void): () => void {
  return source.subscribe(listener);
}

// A long chat list asks once per avatar after every change of the store.
function storedLevel(jid: string): number | undefined {
  const contacts = source.contacts();
  if (contacts !== indexed) {
    indexed = contacts;
    levels = new Map(
      contacts.flatMap(({ jid, profileLevel }) =>
        profileLevel === undefined ? [] : [[bareJid(jid), profileLevel]],
      ),
    );
  }
  return levels.size > 0 ? levels.get(bareJid(jid)) : undefined;
}
