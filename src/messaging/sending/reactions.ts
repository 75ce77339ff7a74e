import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { sendChange } from './send-change';

/** Gives a message a reaction or takes it back, here at once and for all others as soon as it can. */
export function toggleReaction(peer: BareJid, messageId: string, emoji: string): void {
  const { getMyReactions, findMessage } = useSession.getState();
  const given = getMyReactions(peer, messageId);
  const others = given.filter((other) => other !== emoji);
  const emojis = given.includes(emoji) ? others : [...given, emoji];
  const { edited, editId } = findMessage(peer, messageId) ?? {};
  const seenEdit = edited ? editId : '';
  sendChange(peer, { kind: 'react', targetId: messageId, seenEdit, emojis });
}
