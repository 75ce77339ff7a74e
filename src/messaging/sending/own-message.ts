import { mediaOfText } from '../../chats/media-kind';
import { useSession } from '../../chats/store';
import type { ChatMessage, ReceiptState } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { loadChatHistory } from '../archive/history';
import { applyChange } from '../receiving/apply-change';
import { type OutboxItem, type OutgoingFile, type OutgoingMessage, shownAs } from './outbox-items';
import { blobUrlFor, showKeptFile } from './own-files';
import { useSendProgress } from './send-progress';
import { sendTarget } from './send-target';

/** The own message that stands in the chat for what is queued. */
export function outboxBubble(
  ownJid: string,
  { id, to, body, file, ts, replyTo }: OutgoingMessage,
  receipt: ReceiptState,
): ChatMessage {
  return {
    id,
    from: ownJid,
    to,
    body,
    ts,
    mine: true,
    mucNick: sendTarget(to).mucNick,
    receipt,
    encrypted: false,
    ...(file ? mediaOfFile(file, body || blobUrlFor(id)) : mediaOfText(body)),
    replyToId: replyTo?.id,
    replyToFrom: replyTo?.from,
    replyToBody: replyTo?.body,
  };
}

export function mediaOfFile({ name, mime, kind, size }: OutgoingFile, mediaUrl?: string) {
  return { mediaKind: kind, mediaUrl, fileName: name, mime, fileSize: size };
}

/**
 * Whether an own message was written on this device. Of any other only the server says to whom it went,
 * and whatever sends one again could seal it for somebody else.
 */
export function isWrittenHere({ mine, authenticatedSender }: ChatMessage): boolean {
  return mine && authenticatedSender === undefined;
}

/** What was sent when an own message was written. */
export function writtenAs(message: ChatMessage): OutgoingMessage {
  const { id, to, body, ts, encrypted: hasLeft, replyToId, replyToFrom } = message;
  const written = { id, to: bareJid(to), body, file: fileOf(message), ts, hasLeft };
  if (!replyToId || !replyToFrom) return written;
  return {
    ...written,
    replyTo: { id: replyToId, body: message.replyToBody ?? '', from: replyToFrom },
  };
}

function fileOf(message: ChatMessage): OutgoingFile | undefined {
  const { body, fileName: name, mime = '', mediaKind: kind = 'file', fileSize: size = 0 } = message;
  // A text that is nothing but a link may have a file's name as well.
  const isFile = name && (!body || /^aesgcm:/i.test(body));
  return isFile ? { name, mime, kind, size } : undefined;
}

/** Shows what an earlier run has queued. */
export async function showQueued(item: OutboxItem): Promise<void> {
  const { id, to: peer, ts: at, change } = item;
  const guard = sessionGuard();
  // The stored message knows more about itself than the queue does.
  await loadChatHistory(item.to);
  if (item.file) await showKeptFile(item.id);
  const { jid, findOwnMessage, addMessage, patchOwnMessage, rewordMessage } = useSession.getState();
  if (!jid || !guard.sameAccount()) return;
  if (change) {
    if (change.kind !== 'retract') applyChange({ id, peer, author: jid, at, change });
    return;
  }
  const receipt = item.phase === 'failed' ? 'failed' : 'sending';
  const bubble = { ...outboxBubble(jid, item, receipt), sendError: item.error };
  const message = findOwnMessage(item.id);
  if (!message) {
    addMessage(bubble);
    return;
  }
  const { body, mediaUrl, sendError } = bubble;
  // The history is written a moment later than the queue, and a crash may come between them.
  if (item.file) patchOwnMessage(item.id, { body, mediaUrl });
  else if (message.body !== body) rewordMessage(item.to, item.id, body);
  if (!hasArrived(message)) patchOwnMessage(item.id, { receipt, sendError });
}

export function showRetry({ id, to, change, attempts, error = '' }: OutboxItem): void {
  if (change) return;
  useSession.getState().patchOwnMessage(id, { receipt: 'sending', sendError: error });
  const text = `Повтор через паузу (попытка ${attempts}): ${error}`;
  useSendProgress.getState().addLog(to, text, 'warn');
}

export function showFailed(item: OutboxItem): void {
  const { id, to, change, attempts, error } = item;
  const text = error || 'Не отправилось';
  const state = change ? {} : { receipt: 'failed' as const };
  useSession.getState().patchOwnMessage(shownAs(item), { ...state, sendError: text });
  if (!change) useSendProgress.getState().finishError(to, text);
  appLog.error('msg', 'SEND_FAIL', { id, attempts, err: text });
}

/** The line broke before the server took the message; false when it is known to have arrived. */
export function showAgain({ id, change }: OutboxItem): boolean {
  if (change) return true;
  const { findOwnMessage, patchOwnMessage } = useSession.getState();
  const message = findOwnMessage(id);
  if (message && hasArrived(message)) return false;
  patchOwnMessage(id, { receipt: 'sending' });
  return true;
}

/** The peer or an archive has named the message since it was sent. */
function hasArrived({ receipt, stanzaIds }: ChatMessage): boolean {
  return receipt === 'delivered' || receipt === 'displayed' || Boolean(stanzaIds?.length);
}
