import { stableIdOf } from '../../chats/message-ids';
import { notAfterNow } from '../../chats/server-clock';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { ChatState, StanzaIdRef } from '../../chats/types';
import { bareJid, jidDomain } from '../../common/jid';

const CHAT_STATES: readonly ChatState[] = ['composing', 'paused', 'active', 'inactive', 'gone'];

/** The child in this namespace, else one of that name in any: not every client names it. */
export function childPreferring(
  element: XmlElement,
  name: string,
  xmlns: string,
): XmlElement | undefined {
  return element.getChild(name, xmlns) ?? element.getChild(name);
}

export function elText(element: XmlElement | undefined): string {
  return element?.getText() ?? '';
}

export function extractChatState(message: XmlElement): ChatState | null {
  return CHAT_STATES.find((state) => message.getChild(state, NS.CHATSTATES)) ?? null;
}

/**
 * When the server or the room got a message that it has kept for a while, in milliseconds since the
 * epoch. Senders can write stamps too, so only those of the keepers count, which stand last, and
 * never a time that is still to come.
 */
export function getDelayStamp(message: XmlElement, me: string): number | undefined {
  const { type, from = '' } = message.attrs;
  // Rooms take out what senders write in their name, but only where it is spelt just like it.
  const keepers = type === 'groupchat' ? [bareJid(from)] : [bareJid(me), jidDomain(me)];
  const delays = message.getChildren('delay', NS.DELAY);
  const stamp = readDelay(delays.findLast(({ attrs }) => keepers.includes(attrs.from ?? '')));
  return stamp === undefined ? undefined : notAfterNow(stamp);
}

/** Whether a message has waited on its sender's device. Only they can know. */
export function hasWaited(message: XmlElement): boolean {
  return message.getChildren('delay', NS.DELAY).some(({ attrs }) => !attrs.from);
}

export function readDelay(delay: XmlElement | undefined): number | undefined {
  const stamp = Date.parse(delay?.attrs.stamp ?? '');
  return Number.isNaN(stamp) ? undefined : stamp;
}

/** The id that a message keeps on all its roads: through the server, as a carbon, from the archive. */
export function messageStableId(message: XmlElement): string {
  return stableIdOf(message) || newStanzaId('m');
}

export function originIdChild(id: string): XmlElement {
  return xml('origin-id', { xmlns: NS.SID, id });
}

/**
 * The ids that the archives on its way gave the message, one each. Senders can write some too, to
 * have another message not found, but an archive's own comes last.
 */
export function stanzaIdsOf(message: XmlElement): StanzaIdRef[] | undefined {
  const { from = '', to = '' } = message.attrs;
  const given = message.getChildren('stanza-id', NS.SID);
  const refs = [...new Set([from, to].map(bareJid))].flatMap((by) => {
    const id = by && given.findLast(({ attrs }) => attrs.by === by)?.attrs.id;
    return id ? [{ id, by }] : [];
  });
  return refs.length > 0 ? refs : undefined;
}

/** What a deletion of another client names, in its newer or older form. */
export function parseRetract(stanza: XmlElement): { id: string } | null {
  const direct = childPreferring(stanza, 'retract', NS.RETRACT)?.attrs.id;
  if (direct) return { id: direct };
  const fastening = childPreferring(stanza, 'apply-to', NS.FASTEN);
  const id = fastening?.getChild('retract') && fastening.attrs.id;
  return id ? { id } : null;
}
