import type { BareJid } from '../common/jid';
import { findContact, orderContacts, updateContact } from './contact-list';
import { forgotten } from './forgotten';
import type { RemovedContacts } from './removed-contacts';
import type { SessionState } from './session-state';
import type { Contact } from './types';

interface Newest {
  preview: string;
  ts: number;
  /** Take it although the entry names a later one, because that one is gone. */
  isLast?: boolean;
}

/**
 * The chat list after a chat's newest message became known. A chat without an entry gets one, except
 * a deleted one, which only `noReturnVerdict` brings back.
 */
export function withNewestMessage(
  { contacts }: SessionState,
  jid: BareJid,
  { preview, ts, isLast }: Newest,
  removed: RemovedContacts,
): readonly Contact[] {
  if (!findContact(contacts, jid)) {
    if (forgotten().isDeletedChat(jid)) return contacts;
    const entry = removed.restore(jid, { lastPreview: preview, lastTs: ts });
    return orderContacts([...contacts, entry]);
  }
  return orderContacts(
    updateContact(contacts, jid, ({ lastTs, lastPreview }) =>
      isLast || !lastTs || ts >= lastTs
        ? { lastTs: ts, lastPreview: preview }
        : { lastPreview: lastPreview || preview },
    ),
  );
}
