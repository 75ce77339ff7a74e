import { type BareJid, bareJid } from '../../common/jid';
import { textOutbox } from '../sending/outbox';
import { applyChange } from './apply-change';
import type { ParsedMessage } from './parse';
import { dropPlaceholder } from './unopened';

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
