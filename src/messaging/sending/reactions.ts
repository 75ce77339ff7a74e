import { findContact, isRoom } from '../../chats/contact-list';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { requireXmpp } from '../../session/runtime';
import { sealedControls } from '../../signals/sealing';
import { childPreferring, elText } from '../receiving/stanza-readers';
import { checkPresence } from '../rooms/readers';
import { sendAndConfirm } from './transmit';

/** From one person on one message. */
const MAX_REACTIONS = 20;
const MAX_EMOJI_LENGTH = 32;
const EMOJI_PARTS = /^[\p{Extended_Pictographic}\p{Emoji_Component}]+$/u;
/** A picture, a flag or a key: digits and single letters are parts of emoji too. */
const EMOJI_CORE = /\p{Extended_Pictographic}|\p{Regional_Indicator}{2}|\u20e3/u;

export interface ParsedReactions {
  toMessageId: string;
  /** Bare JID of the stanza's sender. */
  from: string;
  /** The sender's whole set; empty when all reactions are withdrawn. */
  emojis: string[];
}

/**
 * Gives a message a reaction or takes it back. The change shows at once, and is undone when it can't
 * be sent; the failure's text is for the user.
 */
export async function toggleReaction(
  peer: BareJid,
  messageId: string,
  emoji: string,
): Promise<void> {
  const client = requireXmpp();
  const { jid: account, contacts, getMyReactions, setMessageReactions } = useSession.getState();
  const isGroup = isRoom(findContact(contacts, peer));
  if (isGroup) checkPresence(peer);
  const guard = sessionGuard();
  const had = getMyReactions(peer, messageId).includes(emoji);

  function show(isGiven: boolean): string[] {
    const others = getMyReactions(peer, messageId).filter((other) => other !== emoji);
    const emojis = isGiven ? [...others, emoji] : others;
    setMessageReactions(peer, messageId, account ?? '', emojis);
    return emojis;
  }

  const payload = xml(
    'reactions',
    { xmlns: NS.REACTIONS, id: messageId },
    show(!had).map((other) => xml('reaction', null, other)),
  );
  const type = isGroup ? 'groupchat' : 'chat';
  const to = peer;
  try {
    const sealed = await sealedControls.sealControl('reactions', to, type, payload);
    if (!guard.current()) throw new Failure('session_changed');
    const hint = xml('no-store', { xmlns: NS.HINTS });
    const stanza = xml('message', { type, to, id: newStanzaId('rx') }, sealed, hint);
    if (!(await sendAndConfirm(client, stanza))) throw new Failure('line_lost');
    appLog.info('msg', 'encrypted reaction sent', { to, messageId });
  } catch (error) {
    appLog.error('msg', 'reaction send failed', error);
    // Only this emoji: another one may have been given since.
    if (guard.sameAccount()) show(had);
    throw error;
  }
}

export function hasReactions(message: XmlElement): boolean {
  return childPreferring(message, 'reactions', NS.REACTIONS) !== undefined;
}

export function parseReactions(message: XmlElement): ParsedReactions | null {
  const reactions = childPreferring(message, 'reactions', NS.REACTIONS);
  const toMessageId = reactions?.attrs.id;
  const from = bareJid(message.attrs.from ?? '');
  if (!reactions || !toMessageId || !from) return null;
  const emojis = reactions.getChildren('reaction').map((reaction) => elText(reaction).trim());
  return {
    toMessageId,
    from,
    emojis: [...new Set(emojis.filter(isEmoji))].slice(0, MAX_REACTIONS),
  };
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
