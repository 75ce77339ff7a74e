import { perAccount } from '../../chats/account';
import type { XmlElement } from '../../chats/stanza';
import { NS } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { childPreferring } from './stanza-readers';

/** When the edit was written that a message shows. One that didn't open at first comes late. */
const shownEdits = perAccount(() => new Map<string, number>());

/** Changes the body of the message that an encrypted edit names, if its author sent the edit. */
export function applyAuthenticatedCorrection(
  peer: BareJid,
  targetId: string,
  action: ChatMessage,
): boolean {
  const lateSince = dropPlaceholder(peer, action);
  const target = findAuthenticTarget(peer, targetId, action);
  if (!target || target.retracted) return false;
  // Others come in their order, whatever the clocks say.
  if (lateSince !== null && lateSince < (shownEdits().get(target.id) ?? 0)) return true;
  shownEdits().set(target.id, lateSince ?? action.ts);
  useSession.getState().applyMessageCorrection(peer, target.id, action.body);
  return true;
}

/** Marks the message that an encrypted deletion names, if its author sent the deletion. */
export function applyAuthenticatedRetraction(
  peer: BareJid,
  targetId: string,
  action: ChatMessage,
): boolean {
  dropPlaceholder(peer, action);
  const target = findAuthenticTarget(peer, targetId, action);
  if (!target) return false;
  useSession.getState().markMessageRetracted(peer, target.id);
  return true;
}

/**
 * An action that did not open at first looked like a message, and would stand there locked forever.
 * Gives the time when such an action came first; null for one that opened at once.
 */
function dropPlaceholder(peer: BareJid, { id, mucNick }: ChatMessage): number | null {
  const { findMessage, deleteMessageLocal } = useSession.getState();
  const placeholder = findMessage(peer, id);
  if (!placeholder?.omemoError || placeholder.mucNick !== mucNick) return null;
  // The user has deleted nothing: somebody else's message of this id may still be on its way.
  deleteMessageLocal(peer, id, { isForgotten: false });
  return placeholder.ts;
}

/** The message that an action may change: the one it names, when both have the same proven author. */
function findAuthenticTarget(
  peer: BareJid,
  targetId: string,
  action: ChatMessage,
): ChatMessage | null {
  const { jid: account, findMessage } = useSession.getState();
  if (!account || !action.encrypted || action.omemoError || !action.authenticatedSender)
    return null;
  const target = findMessage(peer, targetId);
  if (!target) return null;
  const author = target.mine
    ? account
    : target.authenticatedSender || (target.mucNick ? '' : target.from);
  return bareJid(author) === bareJid(action.authenticatedSender) ? target : null;
}

/** What a deletion of another client names, in its newer or older form. */
export function parseRetract(stanza: XmlElement): { id: string } | null {
  const direct = childPreferring(stanza, 'retract', NS.RETRACT)?.attrs.id;
  if (direct) return { id: direct };
  const fastening = childPreferring(stanza, 'apply-to', NS.FASTEN);
  const id = fastening?.getChild('retract') && fastening.attrs.id;
  return id ? { id } : null;
}
