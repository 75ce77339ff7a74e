import { stableIdOf } from '../session/message-ids';
import { NS, newStanzaId, type XmlElement, xml } from '../session/stanza';
import type { ChatState, StanzaIdRef } from '../session/types';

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

/** When a delayed stanza was sent first, in milliseconds since the epoch. */
export function getDelayStamp(element: XmlElement): number | undefined {
  const stamp = Date.parse(element.getChild('delay', NS.DELAY)?.attrs.stamp ?? '');
  return Number.isNaN(stamp) ? undefined : stamp;
}

/** The id that a message keeps on all its roads: through the server, as a carbon, from the archive. */
export function messageStableId(message: XmlElement): string {
  return stableIdOf(message) || newStanzaId('m');
}

export function originIdChild(id: string): XmlElement {
  return xml('origin-id', { xmlns: NS.SID, id });
}

/** The ids that archives gave the message. */
export function stanzaIdsOf(message: XmlElement): StanzaIdRef[] | undefined {
  const refs = message.getChildren('stanza-id', NS.SID).flatMap(({ attrs: { id, by } }) => {
    return id && by ? [{ id, by }] : [];
  });
  return refs.length > 0 ? refs : undefined;
}
