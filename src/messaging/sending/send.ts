import { newStanzaId } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { errorText, Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { timeAtEnd } from '../archive/message-times';
import { tellRead } from '../receiving/read-here';
import { textOutbox } from './outbox';
import type { OutgoingMessage } from './outbox-items';
import { outboxBubble, writtenAs } from './own-message';
import { useSendProgress } from './send-progress';
import { splitText } from './split-text';
import { checkCharacters, transmitText } from './transmit';

/** "queued": it leaves as soon as it can. "failed": the user has to send it again. */
export type SendResult = 'sent' | 'queued' | 'failed';

interface SendOptions {
  /** false: now or not at all. */
  queue?: boolean;
  replyTo?: OutgoingMessage['replyTo'];
}

/**
 * Shows a text and sends it, encrypted, as soon as that is possible. Fails when the text was not
 * even queued; without a queue, when it was not sent.
 */
export async function sendChatMessage(
  to: BareJid,
  body: string,
  { queue = true, replyTo }: SendOptions = {},
): Promise<SendResult> {
  const { jid, activeJid, addMessage } = useSession.getState();
  if (!jid) throw new Failure('logged_out');
  checkCharacters(body);
  const isAside = activeJid !== to;
  const messages = splitText(body).map((part, at): OutgoingMessage => {
    const message = { id: newStanzaId('m'), to, body: part, ts: timeAtEnd(to), isAside };
    const written = at === 0 && replyTo ? { ...message, replyTo } : message;
    addMessage(outboxBubble(jid, written, 'sending'));
    return written;
  });
  if (!queue) {
    for (const message of messages) await sendNow(message);
    return 'sent';
  }
  const outbox = textOutbox();
  for (const message of messages) outbox.enqueue(message);
  markOpenChatRead(to);
  await outbox.flush();
  const phases = messages.map(({ id }) => outbox.find(id)?.phase ?? 'sent');
  if (phases.includes('failed')) return 'failed';
  return phases.every((phase) => phase === 'sent') ? 'sent' : 'queued';
}

/** Sends an own message again that has failed. It keeps its place and what it answers. */
export async function retryChatMessage(id: string, to: BareJid): Promise<void> {
  const { findMessage, findOwnMessage, patchOwnMessage } = useSession.getState();
  const named = findMessage(to, id);
  const message = named?.mine ? named : findOwnMessage(id);
  if (!message) {
    appLog.warn('msg', 'retryChatMessage: message not found', { id, to });
    return;
  }
  const receipt = message.receipt === 'failed' ? 'sending' : message.receipt;
  patchOwnMessage(message.id, { receipt, sendError: undefined });
  const outbox = textOutbox();
  if (!outbox.retryNow(message.id)) outbox.enqueue(writtenAs(message));
  await outbox.flush();
}

/** Logout step: what the server has not got yet won't reach it by itself. */
export function failQueuedTexts(): void {
  const { findOwnMessage, patchOwnMessage } = useSession.getState();
  const sendError = 'Не отправилось до выхода из аккаунта';
  for (const { id } of textOutbox().giveUp(sendError)) {
    const receipt = findOwnMessage(id)?.receipt;
    const hasArrived = receipt === 'delivered' || receipt === 'displayed';
    if (!hasArrived) patchOwnMessage(id, { receipt: 'failed', sendError });
  }
}

async function sendNow(message: OutgoingMessage): Promise<void> {
  const { id, to } = message;
  try {
    await transmitText(message);
  } catch (error) {
    const sendError = errorText(error);
    useSession.getState().patchOwnMessage(id, { receipt: 'failed', sendError });
    useSendProgress.getState().finishError(to, sendError);
    appLog.error('msg', 'SEND_FAIL', { id, ephemeral: true, err: sendError });
    throw error;
  }
}

/** Who writes in a chat has read it. The other devices may hear of the text much later. */
export function markOpenChatRead(chat: BareJid): void {
  const { activeJid, markRead } = useSession.getState();
  if (activeJid !== chat) return;
  markRead(chat);
  void tellRead(chat);
}
