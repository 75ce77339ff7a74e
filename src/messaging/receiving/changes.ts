import { NS, type XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { textOutbox } from '../sending/outbox';
import { applyChange } from './apply-change';
import type { ParsedMessage } from './parse';
import { childPreferring } from './stanza-readers';

/** Takes in what changes a message, on whatever road it comes, and however often. */
export function takeChange(peer: BareJid, { msg, change }: ParsedMessage): void {
  const lateSince = dropPlaceholder(peer, msg);
  const { id, ts, mine, encrypted, omemoError, authenticatedSender, hiddenFrom, isFromRefused } =
    msg;
  if (mine) textOutbox().noteArrived(id);
  if (!change || !encrypted || omemoError || !authenticatedSender) return;
  const at = lateSince ?? ts;
  if (change.kind === 'edit' && textOutbox().overrules({ id, at, targetId: change.targetId })) {
    return;
  }
  const author = bareJid(authenticatedSender);
  const isLate = lateSince !== null;
  applyChange({ id, peer, author, at, isLate, hiddenFrom, isFromRefused, change });
}

/**
 * What isn't for the list looked like a message if it did not open at first, and would stand there
 * locked forever. Gives the time when it came first; null for what opened at once.
 */
export function dropPlaceholder(
  peer: BareJid,
  { id, mine, mucNick }: Pick<ChatMessage, 'id' | 'mine' | 'mucNick'>,
): number | null {
  const { findMessage, deleteMessageLocal } = useSession.getState();
  const placeholder = findMessage(peer, id);
  if (!placeholder?.omemoError) return null;
  if (placeholder.mine !== mine || placeholder.mucNick !== mucNick) return null;
  // The user has deleted nothing: somebody else's message of this id may still be on its way.
  deleteMessageLocal(peer, id, { isForgotten: false });
  return placeholder.ts;
}

/** What a deletion of another client names, in its newer or older form. */
export function parseRetract(stanza: XmlElement): { id: string } | null {
  const direct = childPreferring(stanza, 'retract', NS.RETRACT)?.attrs.id;
  if (direct) return { id: direct };
  const fastening = childPreferring(stanza, 'apply-to', NS.FASTEN);
  const id = fastening?.getChild('retract') && fastening.attrs.id;
  return id ? { id } : null;
}
