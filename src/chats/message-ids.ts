import { bareJid } from '../common/jid';
import { NS, type XmlElement } from './stanza';
import type { ChatMessage, StanzaIdRef } from './types';

type Identified = Pick<ChatMessage, 'id' | 'originId' | 'stanzaIds'>;

/**
 * What the message is called on all its roads. One that its sender, or a server, has left without an
 * id is known by a part that no other sealed message has; "" is left for those in the clear.
 */
export function stableIdOf(message: XmlElement): string {
  const header = message.getChild('encrypted')?.getChild('header');
  return originIdOf(message) || message.attrs.id || header?.getChildText('iv') || '';
}

export function originIdOf(message: XmlElement): string | undefined {
  // Not every client names the namespace.
  const element = message.getChild('origin-id', NS.SID) ?? message.getChild('origin-id');
  return element?.attrs.id || undefined;
}

/** Every id by which others may name a message: its own, the sender's and those of archives. */
export function messageIds(message: Identified): string[] {
  const ids = new Set([message.id]);
  if (message.originId) ids.add(message.originId);
  for (const ref of message.stanzaIds ?? []) ids.add(ref.id);
  ids.delete('');
  return [...ids];
}

/** What the archive of this account or room calls the message. */
export function idInArchive(
  { stanzaIds }: Pick<ChatMessage, 'stanzaIds'>,
  archive: string,
): string | undefined {
  return stanzaIds?.find(({ by }) => bareJid(by) === bareJid(archive))?.id;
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
