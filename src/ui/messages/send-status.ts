import type { ChatMessage } from '../../chats/types';
import type { OutboxPhase } from '../../messaging/sending/outbox';

export type SendStatus = keyof typeof SEND_STATUS_LABELS;

export const SEND_STATUS_LABELS = {
  encrypting: 'Шифруем и отправляем',
  waiting: 'Ждём связь – отправим сами',
  held: 'Ещё не ушло – отправим сами, как только станет можно',
  retrying: 'Не прошло – повторим сами через паузу',
  server: 'На сервере',
  read: 'Прочитано',
  failed: 'Не отправилось',
} as const;

interface SendContext {
  isGroup: boolean;
  phase?: OutboxPhase;
  isOnline: boolean;
}

/** How far an own message has come. Rooms keep no receipts: there it ends at the server. */
export function sendStatusOf(
  { mine, retracted, callEvent, receipt }: ChatMessage,
  { isGroup, phase, isOnline }: SendContext,
): SendStatus | null {
  if (!mine || retracted || callEvent) return null;
  if (receipt === 'failed' || phase === 'failed') return 'failed';
  // An edit of it may be on its way too.
  if (receipt === 'sending' || phase) {
    // With a line it is something else that is missing, which a notice names.
    if (phase === 'waiting' && isOnline) return 'held';
    return phase === 'waiting' || phase === 'retrying' ? phase : 'encrypting';
  }
  return receipt === 'displayed' && !isGroup ? 'read' : 'server';
}
