import { bareJid } from '../common/jid';
import { isHiddenMessage } from './hidden-bodies';
import { idInArchive, joinStanzaIds } from './message-ids';
import type { ChatMessage, RecoveryRequestState } from './types';

/**
 * Joins a second copy of a message (from the archive, another device or a repair) to the stored one.
 * The first copy wins, except that it may become readable and learn more about itself. null when
 * the second copy brings nothing.
 */
export function mergeDuplicateMessage(
  stored: ChatMessage,
  incoming: ChatMessage,
): ChatMessage | null {
  let merged = canRepairFailedMessage(stored, incoming) ? repair(stored, incoming) : stored;
  const { recoveryRequest } = incoming;
  if (
    merged.omemoError &&
    incoming.omemoError &&
    sameMessageRepairRoute(stored, incoming) &&
    isRecoveryRequest(recoveryRequest) &&
    !(merged.recoveryRequest && merged.recoveryRequest.requestedAt >= recoveryRequest.requestedAt)
  ) {
    merged = { ...merged, recoveryRequest };
  }
  // Without keys nobody could tell why it wouldn't open.
  if (
    merged.omemoError &&
    (!merged.lock || merged.lock === 'no_keys') &&
    incoming.lock &&
    sameMessageRepairRoute(stored, incoming)
  ) {
    merged = { ...merged, lock: incoming.lock, body: incoming.body };
  }
  const stanzaIds = joinStanzaIds(merged.stanzaIds, incoming.stanzaIds);
  if (stanzaIds !== merged.stanzaIds) merged = { ...merged, stanzaIds };
  return merged === stored ? null : merged;
}

/**
 * Whether a decrypted copy may replace a message that did not open. Only its proven author's copy
 * may: ids are no secret, and anyone could send one again with a text of their own.
 */
function canRepairFailedMessage(stored: ChatMessage, incoming: ChatMessage): boolean {
  const proven = incoming.authenticatedSender;
  if (
    !stored.omemoError ||
    incoming.omemoError ||
    incoming.encrypted !== true ||
    !incoming.body ||
    !proven ||
    proven !== bareJid(proven) ||
    !sameMessageRepairRoute(stored, incoming) ||
    isHiddenMessage(incoming)
  ) {
    return false;
  }
  const author = stored.authenticatedSender || (stored.mucNick ? '' : stored.from);
  // Nobody knows who wrote a room message that did not open, but the room knows which one it is.
  if (!author) return idInRoom(stored) !== undefined && idInRoom(stored) === idInRoom(incoming);
  return (
    bareJid(author) === proven && Boolean(incoming.mucNick || bareJid(incoming.from) === proven)
  );
}

/** The id that the room itself gave a message; it lets nobody else give ids in its name. */
function idInRoom(message: ChatMessage): string | undefined {
  return idInArchive(message, message.mine ? message.to : message.from);
}

/** Both copies claim to be the same message between the same two ends. */
function sameMessageRepairRoute(a: ChatMessage, b: ChatMessage): boolean {
  return (
    a.id === b.id &&
    a.mine === b.mine &&
    Boolean(a.from && a.to) &&
    bareJid(a.from) === bareJid(b.from) &&
    bareJid(a.to) === bareJid(b.to) &&
    (a.mucNick ?? '') === (b.mucNick ?? '')
  );
}

function repair(stored: ChatMessage, incoming: ChatMessage): ChatMessage {
  const { omemoError: _failed, lock: _lock, recoveryRequest: _request, ...kept } = stored;
  return {
    ...kept,
    body: incoming.body,
    openedAt: incoming.ts,
    authenticatedSender: incoming.authenticatedSender,
    isFromRefused: incoming.isFromRefused,
    encrypted: incoming.encrypted ?? stored.encrypted,
    mediaKind: incoming.mediaKind ?? stored.mediaKind,
    mediaUrl: incoming.mediaUrl ?? stored.mediaUrl,
    fileName: incoming.fileName ?? stored.fileName,
    mime: incoming.mime ?? stored.mime,
    replyToId: incoming.replyToId ?? stored.replyToId,
    replyToFrom: incoming.replyToFrom ?? stored.replyToFrom,
    replyToBody: incoming.replyToBody ?? stored.replyToBody,
  };
}

function isRecoveryRequest(
  request: RecoveryRequestState | undefined,
): request is RecoveryRequestState {
  return (
    request !== undefined &&
    Number.isFinite(request.requestedAt) &&
    Number.isFinite(request.expiresAt) &&
    request.expiresAt >= request.requestedAt &&
    (request.state === 'waiting' || request.state === 'failed')
  );
}
