import type { ChatMessage, StanzaIdRef } from './types';

type Identified = Pick<ChatMessage, 'id' | 'originId' | 'stanzaIds'>;

/** Every id by which others may name a message: its own, the sender's and those of archives. */
export function messageIds(message: Identified): string[] {
  const ids = new Set([message.id]);
  if (message.originId) ids.add(message.originId);
  for (const ref of message.stanzaIds ?? []) ids.add(ref.id);
  ids.delete('');
  return [...ids];
}

/** The list with the new ids behind it, or the list itself when it has them all. */
export function joinStanzaIds(
  known: StanzaIdRef[] | undefined,
  more: StanzaIdRef[] | undefined,
): StanzaIdRef[] | undefined {
  const added = (more ?? []).filter(
    (ref) => !known?.some((other) => other.by === ref.by && other.id === ref.id),
  );
  return added.length > 0 ? [...(known ?? []), ...added] : known;
}
