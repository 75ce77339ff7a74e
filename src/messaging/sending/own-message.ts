import { mediaOfText } from '../../chats/media-kind';
import type { ChatMessage, ReceiptState } from '../../chats/types';
import { bareJid } from '../../common/jid';
import type { OutgoingFile, OutgoingMessage } from './outbox-items';
import { blobUrlFor } from './own-files';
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
