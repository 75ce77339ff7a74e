import { mediaOfText } from '../../chats/media-kind';
import type { ChatMessage, ReceiptState } from '../../chats/types';
import { bareJid } from '../../common/jid';
import type { OutgoingMessage } from './outbox-items';
import { sendTarget } from './send-target';

/** The own message that stands in the chat for what is queued. */
export function outboxBubble(
  ownJid: string,
  { id, to, body, ts, replyTo }: OutgoingMessage,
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
    ...mediaOfText(body),
    replyToId: replyTo?.id,
    replyToFrom: replyTo?.from,
    replyToBody: replyTo?.body,
  };
}

/** What was sent when an own message was written. */
export function writtenAs(message: ChatMessage): OutgoingMessage {
  const { id, to, body, ts, encrypted: hasLeft, replyToId, replyToFrom } = message;
  const written = { id, to: bareJid(to), body, ts, hasLeft };
  if (!replyToId || !replyToFrom) return written;
  return {
    ...written,
    replyTo: { id: replyToId, body: message.replyToBody ?? '', from: replyToFrom },
  };
}
