import { NS, type XmlElement } from '../../chats/stanza';
import { CONTROL_NS } from '../../signals/kinds';
import type { MessageChange } from '../sending/payloads';
import { childPreferring, elText } from './stanza-readers';

/** From one person on one message. */
const MAX_REACTIONS = 20;
const MAX_EMOJI_LENGTH = 32;
const EMOJI_PARTS = /^[\p{Extended_Pictographic}\p{Emoji_Component}]+$/u;
/** A picture, a flag or a key: digits and single letters are parts of emoji too. */
const EMOJI_CORE = /\p{Extended_Pictographic}|\p{Regional_Indicator}{2}|\u20e3/u;

export function isSealedReaction(message: XmlElement): boolean {
  return message.getChild('control', CONTROL_NS)?.attrs.kind === 'reactions';
}

export function hasReactions(message: XmlElement): boolean {
  return childPreferring(message, 'reactions', NS.REACTIONS) !== undefined;
}

export function parseReactions(message: XmlElement): MessageChange | null {
  const reactions = childPreferring(message, 'reactions', NS.REACTIONS);
  const targetId = reactions?.attrs.id;
  if (!reactions || !targetId) return null;
  const texts = reactions.getChildren('reaction').map((reaction) => elText(reaction).trim());
  const emojis = [...new Set(texts.filter(isEmoji))].slice(0, MAX_REACTIONS);
  const { 'stanza-id': idInRoom, edit, words } = reactions.attrs;
  const seenEdit = words ? `${edit} ${words}` : edit;
  return { kind: 'react', targetId, ...(idInRoom && { idInRoom }), seenEdit, emojis };
}

/** One emoji and nothing else: words would stand under somebody's message as if they belonged there. */
function isEmoji(text: string): boolean {
  return (
    text.length <= MAX_EMOJI_LENGTH &&
    EMOJI_PARTS.test(text) &&
    EMOJI_CORE.test(text) &&
    [...new Intl.Segmenter().segment(text)].length === 1
  );
}
