import { type BareJid, bareJid } from '../../common/jid';
import { timeAfter } from '../archive/message-times';
import { textOutbox } from '../sending/outbox';
import { applyChange } from './apply-change';
import type { ParsedMessage } from './parse';
import { dropPlaceholder } from './unopened';

/**
 * Takes in what changes a message, on whatever road it comes, and however often. `seenUpTo`: the server
 * had it after what came here until then.
 */
export function takeChange(peer: BareJid, { msg, change }: ParsedMessage, seenUpTo = 0): void {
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
  // An edit that came live on a slow line has the time of its arrival, and this one is newer all the same.
  const since = change.kind === 'edit' ? timeAfter(seenUpTo, at) : at;
  applyChange({ id, peer, author, at: since, isLate, hiddenFrom, isFromRefused, change });
}
