import { mediaOfText } from '../../chats/media-kind';
import { newStanzaId } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatMessage, ReceiptState } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { EncryptRefusal } from '../../omemo/encrypt-refusal';
import { appLog } from '../../platform/log';
import { timeAtEnd } from '../archive/message-times';
import { neighbours } from '../neighbours';
import { mustWaitForRoom } from '../rooms/readers';
import { absenceFrom } from '../rooms/standing';
import { clearQueuedText } from './outbox';
import type { TextOutboxItem } from './outbox-items';
import { useSendProgress } from './send-progress';
import { sendTarget } from './send-target';
import { createSessionOutbox } from './session-outbox';
import { splitText } from './split-text';
import { checkCharacters, transmitText } from './transmit';

/** "queued": it leaves as soon as it can. "failed": the user has to send it again. */
export type SendResult = 'sent' | 'queued' | 'failed';

interface SendOptions {
  /** Sends this own message once more. */
  existingId?: string;
  /** false: now or not at all. */
  queue?: boolean;
  replyTo?: TextOutboxItem['replyTo'];
}

const outbox = createSessionOutbox({
  transmit: transmitText,
  // Before there are keys, and in a room before its readers are settled, no attempt can succeed.
  defer: ({ to }) =>
    !neighbours.encryption.canEncrypt() || (sendTarget(to).isGroup && mustWaitForRoom(to)),
  // Whom a text is for may not have come to the household yet, and a room's has to reach everybody.
  canWait: ({ to }, error) =>
    sendTarget(to).isGroup
      ? !absenceFrom(to)
      : error instanceof EncryptRefusal && error.reason === 'no_devices',
  bubbleOf: outboxBubble,
});

/**
 * Shows a text and sends it, encrypted, as soon as that is possible. Fails when the text was not
 * even queued; without a queue, when it was not sent.
 */
export async function sendChatMessage(
  to: string,
  body: string,
  { existingId, queue = true, replyTo }: SendOptions = {},
): Promise<SendResult> {
  const { jid } = useSession.getState();
  if (!jid) throw new Error('Сначала войдите в аккаунт');
  checkCharacters(body);
  const chat = bareJid(to);
  const items = existingId
    ? [prepareRetry(existingId, chat, body, replyTo)]
    : splitText(body).map((part, at) => {
        const item = newItem(newStanzaId('m'), chat, part, at === 0 ? replyTo : undefined);
        useSession.getState().addMessage(outboxBubble(jid, item, 'sending'));
        return item;
      });
  if (!queue) {
    for (const item of items) await sendNow(item);
    return 'sent';
  }
  for (const item of items) {
    if (outbox.has(item.id)) outbox.retryNow(item.id);
    else outbox.enqueue(item);
  }
  if (!existingId) markOpenChatRead(chat);
  await outbox.flush();
  const left = outbox.items().filter(({ id }) => items.some((item) => item.id === id));
  if (left.some(({ failed }) => failed)) return 'failed';
  return left.length > 0 ? 'queued' : 'sent';
}

/** Sends an own message again that has failed. */
export async function retryChatMessage(id: string, to: string): Promise<void> {
  const { findMessage, findOwnMessage } = useSession.getState();
  const named = findMessage(to, id);
  const message = named?.mine ? named : findOwnMessage(id);
  if (message) await sendChatMessage(to, message.body, { existingId: message.id });
  else appLog.warn('msg', 'retryChatMessage: message not found', { id, to });
}

/** Logout step: what the server has not got yet won't reach it by itself. */
export function failQueuedTexts(): void {
  const { findOwnMessage, patchOwnMessage } = useSession.getState();
  const sendError = 'Не отправилось до выхода из аккаунта';
  for (const { id } of clearQueuedText()) {
    const receipt = findOwnMessage(id)?.receipt;
    const hasArrived = receipt === 'delivered' || receipt === 'displayed';
    if (!hasArrived) patchOwnMessage(id, { receipt: 'failed', sendError });
  }
}

function newItem(
  id: string,
  to: string,
  body: string,
  replyTo: TextOutboxItem['replyTo'],
): TextOutboxItem {
  const item: TextOutboxItem = { id, to, body, ts: timeAtEnd(to), attempts: 0, nextAt: 0 };
  return replyTo ? { ...item, replyTo } : item;
}

/** The message keeps its place and what it answers. */
function prepareRetry(
  id: string,
  to: string,
  body: string,
  replyTo: TextOutboxItem['replyTo'],
): TextOutboxItem {
  const { findOwnMessage, patchOwnMessage } = useSession.getState();
  const message = findOwnMessage(id);
  patchOwnMessage(id, { receipt: 'sending', sendError: undefined });
  const { replyToId, replyToFrom, replyToBody = '', ts, encrypted: hasLeft } = message ?? {};
  const answered = replyToId && replyToFrom;
  const reply = answered ? { id: replyToId, body: replyToBody, from: replyToFrom } : replyTo;
  const item = { ...newItem(id, to, body, reply), hasLeft };
  return ts === undefined ? item : { ...item, ts };
}

async function sendNow(item: TextOutboxItem): Promise<void> {
  const { id, to } = item;
  try {
    await transmitText(item);
  } catch (error) {
    const sendError = error instanceof Error ? error.message : String(error);
    useSession.getState().patchOwnMessage(id, { receipt: 'failed', sendError });
    useSendProgress.getState().finishError(to, sendError);
    appLog.error('msg', 'SEND_FAIL', { id, ephemeral: true, err: sendError });
    throw error;
  }
}

/** Who writes in a chat has read it. */
function markOpenChatRead(chat: string): void {
  const { activeJid, markRead } = useSession.getState();
  if (bareJid(activeJid ?? '') === chat) markRead(chat);
}

/** The own message that stands for a queued text. */
function outboxBubble(
  ownJid: string,
  { id, to, body, ts, replyTo }: TextOutboxItem,
  receipt: ReceiptState,
  sendError?: string,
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
    sendError,
    encrypted: false,
    ...mediaOfText(body),
    replyToId: replyTo?.id,
    replyToFrom: replyTo?.from,
    replyToBody: replyTo?.body,
  };
}
